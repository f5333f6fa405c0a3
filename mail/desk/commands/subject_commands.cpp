// Moving, copying, deleting, printing and tagging subjects.
#include "mail/desk/commands/subject_commands.h"

#include <algorithm>

#include "lib/character_columns.h"
#include "lib/text.h"
#include "mail/desk/forms/folder_forms.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/message/message_print.h"
#include "mail/desk/panes/panes.h"
#include "mail/desk/sending/send_screen.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/session.h"

using namespace oldscreen;

// Carries out the commands on the subjects of the open folder. A command first settles which
// messages it means, from the tags, the cursor or the whole folder, then reads their texts where
// it needs them and passes them to the store. The lists hold pointers taken from topic_list, so a
// command is done with them before get_folder_topic loads the folder again. The counts that come
// back decide what is reported.
int ask_with_cancel(const std::string& question, const button_text& first, const button_text& second,
                    int current) {
    const form_text text[] = {{1, 2, A_DIM, std::string(text_in_columns(question, 80))}};
    menu_option buttons[] = {{4, 0, first.label, first.help},
                             {4, 0, second.label, second.help},
                             {4, 0, "Cancel", "Cancel this operation"}};
    // Two columns of margin on either side: a question of 60 columns gives a box of 64. One of 80
    // would need 84 and gets the terminal's width if that is less.
    return get_messagebox({5, std::min(text_columns(text[0].text) + 4, COLS)}, text, buttons, {}, current);
}

subjects all_subjects() {
    subjects all;
    for (const topic_entry& topic : topic_list) all.push_back(topic.message);
    return all;
}

subjects tagged_subjects() {
    subjects tagged;
    for (const topic_entry& topic : topic_list)
        if (topic.tag) tagged.push_back(topic.message);
    return tagged;
}

static subjects ask_all_or_one(const char* verb) {
    enum { all, current };
    const int answer =
        ask_with_cancel(text_format("%s all the %s subjects or just the current subject ?", verb,
                                    current_folder().name.c_str()),
                        {"All", "Perform this operation on ALL subjects"},
                        {"C&urrent", "Perform this operation on the CURRENT subject"}, current);
    // Cancel and Escape both give an empty list, which the callers take as nothing to do.
    return answer == all ? all_subjects() : answer == current ? subjects{&current_message()} : subjects{};
}

static subjects targets_of(const char* verb) {
    // Tags come first, even when the folder pane has the focus; the question is asked only if
    // there are none and that pane has it.
    if (subjects tagged = tagged_subjects(); !tagged.empty()) return tagged;
    return subjects_have_focus() ? subjects{&current_message()} : ask_all_or_one(verb);
}

bool any_unread(const subjects& chosen) {
    return std::ranges::any_of(chosen,
                               [](const mail_msg* message) { return !check_if_read(mailfile, *message); });
}

subjects fetched(subjects chosen) {
    // The search does the reading: it calls read_subject on one message after another and stops at
    // the first failure. If the third of five fails, the first two remain and the last two are not
    // tried.
    const auto failed = std::ranges::find_if(
        chosen, [](mail_msg* message) { return !read_subject(mailfile, *message, true); });
    chosen.erase(failed, chosen.end());
    return chosen;
}

std::optional<std::string> choose_destination() {
    std::optional<std::string> folder = show_current_folders();
    // An empty name or a folder that can't be accessed becomes no answer, so callers have just one
    // case to test.
    if (folder && (folder->empty() || !access_folder(*folder, true))) folder.reset();
    return folder;
}

bool keeps_deleted_mail() {
    // Inside the deleted-mail folder deletion is final; otherwise its messages would be moved to
    // the folder they are in.
    return !uo.deleted_mail.empty() && current_folder().kind != kind_deleted_mail;
}

static void report_unable(const char* verb, const std::string& folder) {
    mail_box_message("Unable to %s subject to  '%s' folder", verb, folder.c_str());
}

std::size_t move_subjects(const subjects& chosen, const std::string& folder) {
    const std::size_t moved = move_messages(mailfile, fetched(chosen), folder);
    // Compared with what was chosen, not with what was fetched, so a text that couldn't be read is
    // reported too.
    if (moved < chosen.size()) report_unable("move", folder);
    return moved;
}

std::size_t copy_subjects(const subjects& chosen, const std::string& folder) {
    const subjects present = fetched(chosen);
    for (mail_msg* message : present) {
        // Marked before filing, so that file_messages gets the messages with these changes made.
        change_status_subject(mailfile, *message, true);
        message->flags |= mail_kept;
    }
    const std::size_t filed = file_messages(folder, present);
    if (filed < chosen.size()) report_unable("copy", folder);
    return filed;
}

std::size_t delete_subjects(const subjects& chosen) {
    // The count may fall short here, and callers compare it with the number chosen before they
    // remove a folder or claim success.
    if (keeps_deleted_mail()) return move_subjects(chosen, uo.deleted_mail);
    for (mail_msg* message : chosen) delete_subject(mailfile, *message, true);
    return chosen.size();
}

static const char* mail_or_note() {
    return mailfile.type == type_folder ? "Note" : "Mail";
}

void do_move_subject() {
    if (topic_list.empty()) return;
    const std::optional<std::string> folder = choose_destination();
    if (!folder) return;
    const subjects chosen = targets_of("Move");
    // If nothing moved, the list is still right and stays. After a partial move it must be loaded
    // again.
    if (chosen.empty() || move_subjects(chosen, *folder) == 0) return;
    if (get_folder_topic()) info_msg("%s moved to %s folder", mail_or_note(), folder->c_str());
}

void do_copy_subject() {
    if (topic_list.empty()) return;
    const std::optional<std::string> folder = choose_destination();
    if (!folder) return;
    const subjects chosen = targets_of("Copy");
    if (!chosen.empty() && copy_subjects(chosen, *folder) > 0)
        info_msg("%s copied to %s folder", mail_or_note(), folder->c_str());
}

static bool confirm_deletion(const subjects& chosen, bool are_tagged) {
    // A final deletion of tagged subjects is confirmed as such, and once more if some are unread.
    // When they go to the deleted-mail folder, only unread ones raise a question.
    if (are_tagged)
        return (keeps_deleted_mail() || yes_no_box(0, "Delete all tagged subjects") == 0) &&
               (!any_unread(chosen) || confirmed("Unread mail exists. Continue anyway ?"));
    // For a single subject this question takes the place of the ordinary one, so the user answers
    // one at most.
    if (any_unread(chosen)) return confirmed("This subject has not been read. Continue anyway ?");
    return keeps_deleted_mail() || yes_no_box(0, "Delete this subject") == 0;
}

void do_delete_subjects() {
    if (topic_list.empty()) return;
    const subjects tagged = tagged_subjects();
    const subjects chosen = tagged.empty() ? subjects{&current_message()} : tagged;
    if (!confirm_deletion(chosen, !tagged.empty()) || delete_subjects(chosen) == 0) return;
    if (!get_folder_topic()) return;
    if (keeps_deleted_mail()) {
        info_msg("%s moved to %s folder", mail_or_note(), uo.deleted_mail.c_str());
    } else {
        info_msg("%s deleted", mail_or_note());
    }
}

void do_print_subject() {
    if (topic_list.empty()) return;
    // A cancelled choice passes through fetched as an empty list, and nothing is printed.
    const subjects chosen = fetched(targets_of("Print"));
    for (mail_msg* message : chosen) change_status_subject(mailfile, *message, true);
    if (!chosen.empty()) print_the_mail(mailfile.type, chosen);
}

void do_edit_subject() {
    if (topic_list.empty()) return;
    change_status_subject(mailfile, current_message(), true);
    if (do_edit_one_subject(current_message())) info_str("Note edited");
}

void do_forward_subject() {
    if (topic_list.empty() || !read_subject(mailfile, current_message(), true)) return;
    change_status_subject(mailfile, current_message(), true);
    send_forward(current_message());
}

void do_tag_untag() {
    if (topic_list.empty()) return;
    topic_list[topic_pane.current].tag ^= true;
    // Moving on lets the user tag neighbouring subjects by repeating the key.
    move_cursor(topic_pane, topic_pane.current + 1);
    info_str("WARNING - Tags will only apply within the current folder");
}

void do_send_mail() {
    const bool sent = send_new_mail();
    // A reload is needed only where the sent copy may show up, in the open sent-mail folder.
    if (current_folder().kind != kind_sent_mail) return;
    get_folder_topic();
    if (sent) info_str("Mail sent");
}
