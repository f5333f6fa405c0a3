// Paging through a message and stepping from one to the next. A subject counts as read when the user steps on
// or acts on it, not when he only leaves the reader.
#include "mail/desk/reading/reader.h"

#include <algorithm>

#include "mail/desk/commands/subject_commands.h"
#include "mail/desk/forms/folder_forms.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/message/extraction.h"
#include "mail/desk/message/message_print.h"
#include "mail/desk/message/screen_services.h"
#include "mail/desk/panes/panes.h"
#include "mail/desk/sending/send_screen.h"
#include "mail/desk/tools/tools.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/session.h"

using namespace oldscreen;

namespace {

// The step for paging, and the measure for whether more text follows the lines on the screen.
constexpr std::size_t page_lines = 18;

// The values are indexes into readsubjectmenu, so both must keep the same order. The four commands
// for stepping stand first and together because run tests for them as a range.
enum read_choice {
    read_next,
    read_previous,
    read_next_subject,
    read_previous_subject,
    read_send,
    read_move,
    read_copy,
    read_delete,
    read_reply,
    read_forward,
    read_print,
    read_edit,
    read_extra
};

}  // namespace

// Each column leaves one blank after the label before it, and the & takes no room: N-S&ubj fills
// six columns from 11, so the next label starts at 18.
static menu_option readsubjectmenu[] = {{22, 1, "Next", "Show next screen"},
                                        {22, 6, "Pre&v", "Show previous screen"},
                                        {22, 11, "N-S&ubj", "Show next subject"},
                                        {22, 18, "P-Su&bj", "Show previous subject"},
                                        {22, 25, "Send", "Send mail"},
                                        {22, 30, "Move", "Move subject to another folder"},
                                        {22, 35, "Copy", "Copy subject to another folder"},
                                        {22, 40, "Delete", "Delete a subject"},
                                        {22, 47, "Reply", "Reply to your mail"},
                                        {22, 53, "Forward", "Forward subject in current folder"},
                                        {22, 61, "Print", "Print subject in current folder"},
                                        {22, 67, "Edit", "Edit subject in current folder"},
                                        {22, 72, "E&xtra", "More command menu"}};

namespace {

// Shows one message at a time. run draws and waits, act turns the choice into a change of top, of
// the current subject or of reading, and build_lines fetches the text again whenever the subject
// or its contents may have changed.
class reader {
  public:
    explicit reader(const subject_walk& way) : walk(way) {}
    void run();

  private:
    void act(int choice);
    void build_lines(std::size_t first);
    void next_subject();
    void previous_subject(std::string_view at_first);
    void move_or_copy(bool moves);
    void delete_current();
    void reply();
    void edit();
    void xtra_read_menu();
    void extract_attachments();

    // Only a reference, so the walk must outlive the reader.
    const subject_walk& walk;
    shown_message shown;
    // Index in shown.lines of the first line on the screen.
    std::size_t top = 0;
    // Turned false by Escape, by a walk that has run out or by a message that cannot be built; run
    // then ends.
    bool reading = true;
};

}  // namespace

static void mark_current_read() {
    change_status_subject(mailfile, current_message(), true);
}

// Keeps the wanted first line if the new text still has it and otherwise starts at the top: with
// first at 36, a message cut down to 30 lines is shown from 0. It also clears the information
// line, so a notice has to be given after this call.
void reader::build_lines(std::size_t first) {
    std::optional<shown_message> built = do_read_one_subject(&mailfile, current_message());
    clear_information();
    reading = built.has_value();
    if (built) shown = std::move(*built);
    top = first < shown.lines.size() ? first : 0;
}

void reader::next_subject() {
    // Must come before the step, which makes another message the current one.
    mark_current_read();
    reading = walk.step(1);
    if (reading) build_lines(0);
}

void reader::previous_subject(std::string_view at_first) {
    mark_current_read();
    if (walk.step(-1)) return build_lines(0);
    // With no earlier subject the reader stays on this one, unless the list is now empty and there
    // is no current message to build.
    reading = !topic_list.empty();
    if (reading) build_lines(top);  // the walk may have loaded the folder anew
    info_str(at_first);
}

void reader::move_or_copy(bool moves) {
    const std::optional<std::string> folder = choose_destination();
    if (!folder) return;
    const subjects current = {&current_message()};
    // A failed move or copy leaves the reader where it is. After a success next_subject still
    // marks the current entry before it steps, so the list must hold one at that point.
    if (moves ? move_subjects(current, *folder) : copy_subjects(current, *folder)) next_subject();
}

void reader::delete_current() {
    // The question is put only when deleted mail is not kept. Zero is the answer yes.
    if (!keeps_deleted_mail() && yes_no_box(0, "Delete this subject") != 0) return;
    if (delete_subjects({&current_message()})) next_subject();
}

void reader::reply() {
    // Checked first, so that a message without a reply address is not marked as read by the
    // attempt.
    if (get_reply_to(current_message()).reply_to.empty()) {
        message_box("Unable to find the reply address");
        return;
    }
    mark_current_read();
    send_reply(current_message());
}

void reader::edit() {
    mark_current_read();
    const bool edited = do_edit_one_subject(current_message());
    // The walk is told and the lines are built again even when do_edit_one_subject returns false.
    walk.changed();
    build_lines(top);
    if (edited) info_str("Note edited");
}

void reader::extract_attachments() {
    const bool extracted = do_attachments(mailfile, current_message(), shown.attachments) > 0;
    walk.changed();
    if (extracted && mailfile.type == type_mailbox) {
        // Taken before the folder is loaded anew, because the list that current_message refers to
        // is replaced by that. The old place goes along to help find_marked.
        const subject_mark mark = mark_of(current_message());
        const int place = topic_pane.current;
        get_folder_topic();
        const int again = find_marked(topic_list, mark, place);
        reading = again >= 0;  // not when it went to the read-mail folder
        if (reading) move_cursor(topic_pane, again);
    }
    if (reading) build_lines(top);
}

void reader::xtra_read_menu() {
    enum { attachments, email_address };
    const form_text title[] = {{1, 2, A_UNDERLINE, "Extra Options   "}};
    menu_option options[] = {{4, 3, "Attachments     ", "Copy all attachments to a disk file"},
                             {5, 3, "Email Address   ", "Enter an Email address into the database"}};
    const int choice = get_popup({6, 20, LINES - 10, COLS - 22}, title, options, {}, attachments);
    // Leaving the popup without a choice does not count as acting on the subject.
    if (choice < 0) return;
    mark_current_read();
    if (choice == attachments) extract_attachments();
    if (choice == email_address) do_add_email_addr(shown.full_name, shown.email_address);
}

void reader::act(int choice) {
    // For 40 lines this holds at top 0 and 18 but not at 36, where 36 + 18 passes the end; Next
    // then goes to the following subject.
    const bool has_more = top + page_lines < shown.lines.size();
    switch (choice) {
        case read_next:
        case key_finish:
            if (!has_more) return next_subject();
            top += page_lines;
            break;
        case read_previous:
        case key_back:
            // top is unsigned, so anything below a full page must turn off here before the
            // subtraction. From 36 the way back is 18, then 0, then the previous subject.
            if (top < page_lines) return previous_subject("At start");
            top -= page_lines;
            break;
        // The arrow keys move by one line and stop at either end; they do not change the subject.
        case key_down: has_more ? void(top++) : void(info_str("At end")); break;
        case key_up: top > 0 ? void(top--) : void(info_str("At start")); break;
        case read_next_subject: return next_subject();
        case read_previous_subject: return previous_subject("Start of Subjects");
        case read_send: send_new_mail(); break;
        case read_move: return move_or_copy(true);
        case read_copy: return move_or_copy(false);
        case read_delete: return delete_current();
        case read_reply: return reply();
        case read_forward: return do_forward_subject();
        case read_print:
            mark_current_read();
            print_display_lines(mailfile.type, shown.lines);
            break;
        case read_edit: return edit();
        case read_extra: return xtra_read_menu();
        case key_escape: reading = false; break;
    }
}

void reader::run() {
    // The text is fetched before the window opens, so a message that cannot be built leaves the
    // screen alone.
    build_lines(0);
    if (!reading) return;
    const popup_window screen(no_border, full_screen);
    for (int position = read_next; screen.get() && reading;) {
        display_heading(screen.get());
        display_subject(screen.get(), shown.lines, top);
        const int choice = wget_mode(screen.get(), readsubjectmenu, position, true);
        act(choice);
        // Stepping commands stay selected so that they can be repeated. After a key or another
        // command, such as Delete (7), the bar returns to Next.
        position = choice >= read_next && choice <= read_previous_subject ? choice : read_next;
    }
}

void do_read_mailfile(const subject_walk& walk) {
    if (!topic_list.empty()) reader(walk).run();
    get_folder_topic();
}

// Passes over deleted entries and moves the cursor only when it finds another one: from 2 with 3
// deleted it goes to 4. At the end of the list the current subject stays as it was.
static bool step_in_folder(int direction) {
    for (int at = topic_pane.current + direction; at >= 0 && at < topic_pane.elements; at += direction) {
        if (topic_list[at].message->flags & mail_deleted) continue;
        move_cursor(topic_pane, at);
        return true;
    }
    return false;
}

void do_read_subject() {
    // Only the step is given; changed keeps its default, which does nothing.
    do_read_mailfile({step_in_folder});
}

static bool go_to_first_unread() {
    const auto unread = std::ranges::find_if(
        topic_list, [](const topic_entry& topic) { return !check_if_read(mailfile, *topic.message); });
    if (unread == topic_list.end()) return false;
    move_cursor(topic_pane, static_cast<int>(unread - topic_list.begin()));
    return true;
}

void read_first_unread() {
    const int first = folder_pane.current;
    bool found = go_to_first_unread();
    // The search goes on to the next folder only if that is an inbox. When nothing is unread there
    // either, the first folder is opened again.
    if (!found && first + 1 < folder_pane.elements && folder_list[first + 1].kind == kind_inbox) {
        change_folder(first + 1);
        found = go_to_first_unread();
        if (!found) change_folder(first);
    }
    if (!topic_list.empty()) o2m_hdr.focused = &topic_pane;
    // Suppressing the unread mail stops just the reader; the cursor has already been put on the
    // subject that was found.
    if (found && !uo.suppress_unread.starts_with('Y')) do_read_subject();
}
