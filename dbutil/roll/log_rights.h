// Who may have a transaction log sent to him, or name one for recovery: the super-user and the registered
// users of level 9. A log holds all the data, and decides which files a recovery writes. So the super-user
// works on it with the rights of the user whose database it belongs to.
#pragma once

#include <sys/types.h>

#include <string>

bool is_trusted_with_logs(const std::string& user);
bool is_trusted_with_logs(uid_t user);

// Of the current directory and its log: whose .zor_db it is, or else the log, or the directory itself.
uid_t owner_of_database(const std::string& log);
// For good. Ends the run when it can't be.
void become_owner(uid_t user);
