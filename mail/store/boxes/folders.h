// The user's folders, on this machine or with the mail daemon: making and removing them, and filing messages.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "mail/store/message/message.h"

inline constexpr std::size_t longest_folder_name = 14;  // in columns; also of a list
std::string folder_name(std::string_view text);         // as much of it as has room

std::string make_notefile(std::string_view folder);  // its path

// With `verbose` they say why they failed.
bool create_new_folder(std::string_view folder, bool verbose);  // false also when it exists
bool delete_folder(std::string_view folder, bool verbose);
bool access_folder(std::string_view folder, bool verbose);  // whether it exists

// Appends a message's text, marked as read. True only when all of it is on the disk; says why not.
bool write_note(std::string_view folder, std::string_view text);
bool file_message(std::string_view folder, const mail_msg& message);  // with its separator line in front
// Many at once, with one lock and one wait for the disk. Gives how many are filed, from the first on.
std::size_t file_messages(std::string_view folder, std::span<const mail_msg* const> messages);
// All or none of them, in a folder on this machine and without a word, for a caller who holds a lock.
bool file_silently(std::string_view folder, std::span<const mail_msg* const> messages);

// The folder pane.
enum folder_kind {
    kind_inbox = 0,
    kind_read_mail = 1,
    kind_sent_mail = 2,
    kind_deleted_mail = 3,
    kind_other = 9
};

struct folder_entry {
    std::string name;
    folder_kind kind = kind_other;
    bool is_local_inbox = false;  // the second Inbox of a user who is not at home
    int current_subject = 0;      // where the desk left it
    int current_row = 4;
};
extern std::vector<folder_entry> folder_list;

bool read_folder_names(std::vector<std::string>& names);  // of those on this machine, in no order
void load_user_folders();
void arrange_user_folders();  // gives each folder its kind by the user's defaults, and sorts them

struct mailbox;
mailbox mailbox_of(const folder_entry& entry);
