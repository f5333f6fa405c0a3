// Who may have a transaction log sent to him, or name one for recovery: the super-user and the registered
// users of level 9. A log holds all the data, and decides which files a recovery writes.
#pragma once

#include <sys/types.h>

#include <string>

bool is_trusted_with_logs(const std::string& user);
bool is_trusted_with_logs(uid_t user);
