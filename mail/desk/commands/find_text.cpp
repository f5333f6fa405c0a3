// Searching folders for a text, and reading what was found.
//
// Reading changes folders: Inbox mail is filed away, subjects and folders come and go. So an entry's numbers
// are only hints, and its message is looked for anew whenever it is opened.
#include <algorithm>

#include "mail/desk/commands/folder_commands.h"
#include "mail/desk/forms/folder_forms.h"
#include "mail/desk/message/display_lines.h"
#include "mail/desk/panes/panes.h"
#include "mail/desk/reading/reader.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/session.h"

namespace {

// Searches the open folder or every folder for a text, then lets the user open the matches one by
// one. find_text gathers the matches into one list and shares it with the review form and with
// this reader, which erases entries whose messages can't be found. An entry is opened by its
// message's mark, with the stored numbers saying where to look first. When the form closes, the
// folder and cursor that were current before the search are put back.
class found_reader {
  public:
    explicit found_reader(std::vector<found_subject>& entries) : found(entries), folders(folder_list) {}
    int do_find_mailfile(int entry);  // gives the entry that is current afterwards

  private:
    void follow_new_folders();
    bool do_find_subject(found_subject& entry);
    bool drop_if_deleted();
    bool step(int direction);

    std::vector<found_subject>& found;
    std::vector<folder_entry> folders;  // those that the entries' numbers mean
    // May equal found.size() once the last entry has been dropped, hence the range checks before
    // it is used.
    int current = 0;
};

}  // namespace

static found_subject entry_for(int subject) {
    const subject_mark mark = mark_of(*topic_list[subject].message);
    return {folder_pane.current, subject, mark.from_line, mark.subject_line, mark.body_hash};
}

void found_reader::follow_new_folders() {
    if (folders.size() == folder_list.size()) return;
    // An old number is turned into a name through the old list and into a new number through
    // folder_list: an entry at 3 becomes 4 when a folder came in before it. The old list may be
    // replaced only after this loop.
    for (found_subject& entry : found)
        if (folders[entry.folder].kind != kind_inbox) entry.folder = find_folder(folders[entry.folder].name);
    folders = folder_list;
}

static bool make_current(found_subject& entry, int folder) {
    if (folder != folder_pane.current) change_folder(folder);
    const int subject =
        find_marked(topic_list, {entry.from_line, entry.subject_line, entry.body_hash}, entry.subject);
    if (subject < 0) return false;
    move_cursor(topic_pane, subject);
    // The entry now holds the place where the message was found, so one that went from the Inbox
    // to the read-mail folder is looked for there next time.
    entry = entry_for(subject);
    return true;
}

bool found_reader::do_find_subject(found_subject& entry) {
    follow_new_folders();
    if (make_current(entry, entry.folder)) return true;
    const int read_mail = find_folder(uo.read_mail);
    // A failed make_current leaves the entry alone, so its folder is still the one that was
    // searched first.
    return folder_list[entry.folder].kind == kind_inbox && read_mail >= 0 && make_current(entry, read_mail);
}

bool found_reader::drop_if_deleted() {
    if (current >= std::ssize(found) || !(current_message().flags & mail_deleted)) return false;
    found.erase(found.begin() + current);
    return true;
}

// Entries whose messages are gone leave the list on the way.
bool found_reader::step(int direction) {
    const bool dropped = drop_if_deleted();
    // After a drop the following entry has slid into the current place. From entry 2 a step
    // forward goes to 3, or to 2 again if the old 2 was dropped.
    int next = direction < 0 ? current - 1 : current + !dropped;
    while (next >= 0 && next < static_cast<int>(found.size())) {
        if (do_find_subject(found[next])) {
            current = next;
            return true;
        }
        found.erase(found.begin() + next);
        // Erasing an entry further up moves the reader's own entry down by one: with current 3 and
        // entry 2 erased, current becomes 2 and the search goes on at 1. Going forward, next
        // already names the successor.
        if (direction < 0) current = next--;
    }
    if (direction < 0 && current < std::ssize(found))
        do_find_subject(found[current]);  // the reader stays on it
    return false;
}

int found_reader::do_find_mailfile(int entry) {
    current = entry;
    if (do_find_subject(found[current])) {
        do_read_mailfile({[&](int direction) { return step(direction); },
                          [&] {
                              // Must come before entry_for, which writes a number of the new
                              // folder list; translating that through the old list would give
                              // another folder.
                              follow_new_folders();
                              if (current < std::ssize(found)) found[current] = entry_for(topic_pane.current);
                          }});
    } else {
        oldscreen::message_box("Unable to find subject");
        found.erase(found.begin() + current);
    }
    follow_new_folders();
    // With the last of five entries erased, current 4 becomes 3. An empty list gives 0, not -1.
    return std::max(std::min(current, static_cast<int>(found.size()) - 1), 0);
}

static bool matches(const mail_msg& message, const find_request& request) {
    if (!request.sender.empty() && !find_string(word_of(from_line_of(message), 1), request.sender))
        return false;
    if (!request.whole_messages) return find_string(subject_text(message), request.text);
    const auto is_found = [&](std::string_view line) { return find_string(line, request.text); };
    // MIME messages are also searched as displayed, since encoded text need not contain the words
    // literally.
    return subject_contains(mailfile, message, request.text) ||
           (is_mime_message(message.text()) &&
            std::ranges::any_of(build_display_lines(message).lines, is_found));
}

static void find_mailfile_text(const find_request& request, std::vector<found_subject>& found) {
    info_msg("Searching %s - Please Wait...", current_folder().name.c_str());
    for (int subject = 0; subject < topic_pane.elements; subject++)
        if (matches(*topic_list[subject].message, request)) found.push_back(entry_for(subject));
}

void find_text() {
    static find_request request;  // the form offers the last one again
    if (!find_text_maint(request) || request.text.empty()) return;
    if (!request.all_folders && topic_list.empty())
        return mail_box_message("The current folder contains no subjects");
    folder_entry start = current_folder();
    start.current_subject = topic_pane.current;
    start.current_row = topic_pane.row;

    std::vector<found_subject> found;
    if (!request.all_folders) find_mailfile_text(request, found);
    for (int folder = 0; request.all_folders && folder < folder_pane.elements; folder++) {
        change_folder(folder);
        find_mailfile_text(request, found);
    }
    clear_information();
    if (found.empty()) {
        mail_box_message("No subjects found matching the criteria");
    } else {
        // Built after the search, so that its copy of the folder list is the one the entries'
        // numbers refer to.
        found_reader reader(found);
        find_text_review(request.text, found, [&](int entry) { return reader.do_find_mailfile(entry); });
    }

    // Looked up by name, because reading may have shifted the folder numbers.
    change_folder(find_folder(start.name));
    topic_pane.current = start.current_subject;
    topic_pane.row = start.current_row;
    move_cursor(topic_pane, start.current_subject);
    o2m_hdr.focused = &folder_pane;
}
