// Changes to the small text files that hold mailing lists, address books and telephone directories.
//
//  1. A change is made to what the file holds now, under its NAME.lok, so that the entries that somebody else
//     has added meanwhile stay.
//  2. A private file is replaced by renaming. A public one is changed in place, since its directory is sticky
//     and the file may be another user's; it is made with mode 0666 and never opened through a link.
//  3. What a full disk or a kill can do to a public file, `overwrite_file` says. Readers skip empty lines.
#pragma once

#include <functional>
#include <string>

#include "spool/mail/recipients.h"

using text_change = std::function<std::string(const std::string& text)>;

// These give false with `errno`.
bool create_shared_file(const std::string& path, list_scope scope);  // empty; one that exists is an error
bool change_shared_file(const std::string& path, list_scope scope, const text_change& change);
// The same for a caller who holds the lock.
bool change_locked_file(const std::string& path, list_scope scope, const text_change& change);
