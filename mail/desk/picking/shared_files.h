// Changes to the small text files that hold mailing lists, address books and telephone directories.
//
//  1. A change is made to what the file holds now, under its NAME.lok, so that the entries that somebody else
//     has added meanwhile stay.
//  2. A private file is replaced by renaming. A public one is changed in place, since its directory is sticky
//     and the file may be another user's; it is made with mode 0666 and never opened through a link.
//  3. What a kill leaves half changed, the next holder of the lock or the next desk finishes. Readers skip
//     empty lines.
#pragma once

#include <functional>
#include <string>

#include "spool/mail/recipients.h"

class mail_lock;

using text_change = std::function<std::string(const std::string& text)>;

// These give false with `errno`.
bool create_shared_file(const std::string& path, list_scope scope);  // empty; one that exists is an error
bool change_shared_file(const std::string& path, list_scope scope, const text_change& change);
// The same for a caller who holds the lock.
bool change_locked_file(const mail_lock& lock, const std::string& path, list_scope scope,
                        const text_change& change);
