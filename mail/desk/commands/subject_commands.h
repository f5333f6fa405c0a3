// The commands that act on subjects of the open folder. A message is deleted only once the copy that was
// asked for is on the disk.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "mail/store/message/message.h"

// The desk's: on the tagged subjects, else on the current one or, from the folder pane, on all.
void do_move_subject();
void do_copy_subject();
void do_print_subject();
void do_delete_subjects();  // the tagged ones or the current one
// On the current one.
void do_edit_subject();
void do_forward_subject();
void do_tag_untag();
void do_send_mail();

// What the reader and the folder commands share with them.
using subjects = std::vector<mail_msg*>;
subjects all_subjects();
subjects tagged_subjects();
subjects fetched(subjects chosen);  // with their texts up to date; they end before one that fails
bool any_unread(const subjects& chosen);
std::optional<std::string> choose_destination();  // a folder that exists
bool keeps_deleted_mail();                        // deleting here means moving to the deleted-mail folder

// These give how many they did, from the first on, and say so when that is not all.
std::size_t move_subjects(const subjects& chosen, const std::string& folder);
std::size_t copy_subjects(const subjects& chosen, const std::string& folder);
std::size_t delete_subjects(const subjects& chosen);

bool do_edit_one_subject(mail_msg& message);  // true when its text was replaced

// A box with three buttons, the last of which is Cancel. Gives the button's index, or `key_escape`.
struct button_text {
    std::string label, help;
};
int ask_with_cancel(const std::string& question, const button_text& first, const button_text& second,
                    int current);
