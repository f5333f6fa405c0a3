#include "dbutil/roll/log_rights.h"

#include <pwd.h>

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

uid_t owner_of_database(const std::string& log) {
    return ordinary_owner({zor_db_file, log, "."});
}

void become_owner(uid_t user) {
    if (const int error = become(user))
        abort_run(text_format("Can't work as user %u (errno=%d)", user, error));
}
