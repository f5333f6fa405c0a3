#include "dbaccess/remote/accounts.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <functional>

#include "dbaccess/remote/sockets.h"
#include "lib/site/error_log.h"
#include "lib/site/paths.h"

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

int take_identity(uid_t user, gid_t group, std::span<const gid_t> groups) {
    const bool taken =
        setgroups(groups.size(), groups.data()) == 0 && setgid(group) == 0 && setuid(user) == 0;
    return taken ? 0 : errno;
}

// The one that root has given a daemon may be his alone.
static void leave_closed_tmp_dir() {
    if (eaccess(get_tmp_dir().c_str(), W_OK | X_OK) != 0 && errno == EACCES) unsetenv("TMPDIR");
}

int become(const account& user, std::size_t most_groups) {
    std::vector<gid_t> groups = groups_of(user);
    if (groups.size() > most_groups) groups.resize(most_groups);
    // A daemon that is set-group-id keeps that group, through which it reaches the data.
    if (const int error = take_identity(user.user, getegid() == getgid() ? user.group : getegid(), groups))
        return error;
    setenv("HOME", user.home.c_str(), 1);
    for (const char* name : {"USER", "LOGNAME"}) setenv(name, user.name.c_str(), 1);
    leave_closed_tmp_dir();
    return 0;
}

int become(uid_t user) {
    const std::optional<account> known = find_account(user);
    return known ? become(*known) : ENOENT;
}

uid_t ordinary_owner(std::initializer_list<std::string> places) {
    struct stat status;
    for (const std::string& place : places)
        for (const int flags : {AT_SYMLINK_NOFOLLOW, 0})
            if (fstatat(AT_FDCWD, place.c_str(), &status, flags) == 0 && status.st_uid != 0)
                return status.st_uid;
    return 0;
}

void log_refused_login(const std::string& daemon, int connection, std::string name, const std::string& why) {
    const auto is_plain = [](char c) { return c >= ' ' && c <= '~'; };
    std::ranges::replace_if(name, std::not_fn(is_plain), '?');
    socket_ends ends{};
    get_socket_ends(connection, ends);
    error_log().add(daemon,
                    "Log-in of '" + name + "' from " + inet_ntoa(ends.peer.sin_addr) + " refused: " + why);
}
