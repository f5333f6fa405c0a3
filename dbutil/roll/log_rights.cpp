/*
 * Looks users up in the registration to decide about their access to logs, and trades the rights
 * of the process for those of a database's owner. A user number is turned into a name first, so
 * both forms of the check end in the same rule.
 */
#include "dbutil/roll/log_rights.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "dbaccess/log/control_file.h"
#include "dbaccess/remote/accounts.h"
#include "dbutil/roll/run_log.h"
#include "lib/site/paths.h"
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
    // A number without an account is itself looked up as a name.
    const passwd* account = getpwuid(user);
    return is_trusted_with_logs(account ? account->pw_name : std::to_string(user));
}

uid_t owner_of_database(const std::string& log) {
    return ordinary_owner({zor_db_file, log, "."});
}

// bcheck shows him its environment, and this one is the super-user's.
static void forget_secrets() {
    // The names are gathered first, since `unsetenv` changes the very array that the loop walks.
    std::vector<std::string> names;
    for (char** entry = environ; *entry; ++entry)
        if (const std::string name(*entry, std::strcspn(*entry, "="));
            is_secret_variable(name, environment_text(name.c_str())))
            names.push_back(name);
    for (const std::string& name : names) unsetenv(name.c_str());
}

void become_owner(uid_t user) {
    if (const int error = become(user))
        abort_run(text_format("Can't work as user %u (errno=%d)", user, error));
    forget_secrets();
}
