#include "dbaccess/remote/accounts.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <grp.h>
#include <linux/close_range.h>
#include <linux/keyctl.h>
#include <pwd.h>
#include <shadow.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <filesystem>

#include "dbaccess/remote/sockets.h"
#include "lib/descriptor.h"
#include "lib/site/error_log.h"
#include "lib/site/paths.h"

bool has_expired(const account& user) {
    constexpr std::time_t day = 24 * 60 * 60;
    const spwd* const entry = getspnam(user.name.c_str());
    return entry && entry->sp_expire > 0 && entry->sp_expire <= std::time(nullptr) / day;
}

// What the super-user has at his terminal or in a file that is closed to the user. He may write into a pipe,
// but not read what was meant for others, which is possible at both ends of a socket.
static bool is_closed_to_user(int file) {
    struct stat status {};
    if (fstat(file, &status) != 0) return false;
    if (isatty(file) || S_ISSOCK(status.st_mode)) return true;
    if (S_ISFIFO(status.st_mode)) return file == STDIN_FILENO;
    const std::string opened = "/proc/self/fd/" + std::to_string(file);
    std::error_code unknown;  // also by its name, as a closed folder keeps him out, too
    const auto name = std::filesystem::read_symlink(opened, unknown);
    const int use = file == STDIN_FILENO ? R_OK : W_OK;
    return eaccess(opened.c_str(), use) != 0 || eaccess(name.c_str(), use) != 0;
}

// Nobody can look into this process, whose user has changed. But he owns the programs that it runs, and what
// they have: he could type commands at their terminal, or empty their output. Where this process leads the
// session, leaving the terminal would hang it up, and no shell of the super-user's reads there.
static void keep_from_programs() {
    if (const file_descriptor terminal("/dev/tty", O_RDWR); terminal && getsid(0) != getpid())
        ioctl(terminal.get(), TIOCNOTTY);
    for (const int file : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (is_closed_to_user(file)) fcntl(file, F_SETFD, FD_CLOEXEC);
    close_range(STDERR_FILENO + 1, UINT_MAX, CLOSE_RANGE_CLOEXEC);
}

int take_identity(uid_t user, gid_t group, std::span<const gid_t> groups) {
    const bool taken =
        setgroups(groups.size(), groups.data()) == 0 && setgid(group) == 0 && setuid(user) == 0;
    if (!taken) return errno;
    if (user != 0) {
        keep_from_programs();
        syscall(SYS_keyctl, KEYCTL_JOIN_SESSION_KEYRING, nullptr);  // not the one of who has started a daemon
    }
    return 0;
}

void replace_kept_files() {
    const file_descriptor nothing("/dev/null", O_RDWR), log(talvenlib + "error.log", O_WRONLY | O_APPEND);
    for (const int file : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (fcntl(file, F_GETFD) == FD_CLOEXEC)
            dup2((file == STDIN_FILENO || !log ? nothing : log).get(), file);
}

pid_t wait_for_users_child(pid_t child, int& status, int options) {
    const pid_t changed = waitpid(child, &status, options | WUNTRACED);
    if (changed <= 0 || !WIFSTOPPED(status)) return changed;
    kill(child, SIGKILL);
    return waitpid(child, &status, 0);
}

// The one that root has given a daemon may be his alone.
static void leave_closed_tmp_dir() {
    if (eaccess(get_tmp_dir().c_str(), W_OK | X_OK) != 0 && errno == EACCES) unsetenv("TMPDIR");
}

void note_login(uid_t user) {
    if (const file_descriptor login("/proc/self/loginuid", O_WRONLY); login)
        write_all(login.get(), std::to_string(user));
}

// With all his groups: a file may be closed to one of them that is open to everybody else.
static int work_as(const account& user) {
    // A daemon that is set-group-id keeps that group, through which it reaches the data.
    const gid_t group = getegid() == getgid() ? user.group : getegid();
    if (const int error = take_identity(user.user, group, groups_of(user))) return error;
    setenv("HOME", user.home.c_str(), 1);
    for (const char* name : {"USER", "LOGNAME"}) setenv(name, user.name.c_str(), 1);
    leave_closed_tmp_dir();
    return 0;
}

int become(const account& user) {
    note_login(user.user);
    return work_as(user);
}

int become(uid_t user) {
    const std::optional<account> known = find_account(user);
    return known ? work_as(*known) : ENOENT;
}

bool leave_closed_folder() {
    if (eaccess(current_directory().c_str(), X_OK) == 0) return false;
    if (chdir("/") != 0) _exit(255);
    return true;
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
    std::ranges::replace_if(
        name, [](char c) { return c < ' ' || c > '~'; }, '?');
    socket_ends ends{};
    get_socket_ends(connection, ends);
    error_log().add(daemon,
                    "Log-in of '" + name + "' from " + inet_ntoa(ends.peer.sin_addr) + " refused: " + why);
}
