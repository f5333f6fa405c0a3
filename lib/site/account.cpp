#include "lib/site/account.h"

#include <grp.h>
#include <pwd.h>

static std::optional<account> account_of(const passwd* entry) {
    if (!entry) return std::nullopt;
    return account{entry->pw_name, entry->pw_dir, entry->pw_uid, entry->pw_gid};
}

std::optional<account> find_account(const std::string& name) {
    return account_of(getpwnam(name.c_str()));
}

std::optional<account> find_account(uid_t user) {
    return account_of(getpwuid(user));
}

std::vector<gid_t> groups_of(const account& user) {
    int count = 0;
    getgrouplist(user.name.c_str(), user.group, nullptr, &count);
    std::vector<gid_t> groups(static_cast<std::size_t>(count), user.group);
    getgrouplist(user.name.c_str(), user.group, groups.data(), &count);
    return groups;
}
