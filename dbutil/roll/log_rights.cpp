#include "dbutil/roll/log_rights.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>

#include <cerrno>
#include <utility>

#include "dbaccess/log/control_file.h"
#include "dbaccess/remote/accounts.h"
#include "dbutil/roll/run_log.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"

bool is_trusted_with_logs(const std::string& user) {
    user_entry entry;
    return user == "root" ||
           (get_zor_user(user, entry) == 0 && leading_number(entry.security) == highest_level &&
            !(leading_number(entry.flags) & right_internet));
}

bool is_trusted_with_logs(uid_t user) {
    if (user == 0) return true;
    const passwd* account = getpwuid(user);
    return is_trusted_with_logs(account ? account->pw_name : std::to_string(user));
}

// What the super-user owns may still be written by others: then the next one tells whose it is.
uid_t owner_of_database(const std::string& log) {
    const std::pair<std::string, int> places[] = {
        {zor_db_file, AT_SYMLINK_NOFOLLOW}, {zor_db_file, 0}, {log, 0}, {".", 0}};
    struct stat status;
    for (const auto& [name, flags] : places)
        if (fstatat(AT_FDCWD, name.c_str(), &status, flags) == 0 && status.st_uid != 0) return status.st_uid;
    return 0;
}

void become_owner(uid_t user) {
    const std::optional<account> owner = find_account(user);
    const int error = owner ? become(*owner) : ENOENT;
    if (error != 0) abort_run(text_format("Can't work as user %u (errno=%d)", user, error));
}
