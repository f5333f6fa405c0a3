// The store's ways of reading and writing files. Calls that fail leave the reason in `errno`.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "lib/descriptor.h"
#include "spool/mail/diary_files.h"

inline constexpr int mailbox_mode = 0660;  // also of folders

bool write_at(int file, std::size_t offset, std::string_view bytes);

// Adds whole lines to a locked file and waits for the disk. What fails is cut off again.
bool append_whole(int file, std::string_view bytes);

// Gives a new mailbox or folder its mode and, as far as this process may, its owner and the mail group. The
// group of `directory`, if one is named, comes first.
void set_mail_owner(int file, const std::string& user, const std::string& directory = {});

// Where everybody may make mailboxes, one can be somebody else's who has been first, and reads it.
bool is_mailbox_of(int file, const std::string& user);

bool read_directory(const std::string& directory, std::vector<std::string>& names);
