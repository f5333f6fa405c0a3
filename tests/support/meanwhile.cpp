// A colleague who acts at the right moment, without luck:
//
//     meanwhile CALL NAME LINE COMMAND [ARGUMENT...]
//
// runs the command, and the shell line just before its CALLth system call that has to do with a file called
// NAME, by that name or by a descriptor, and before the two that follow. It ends like the command, or with 99
// when there were fewer such calls. The super-user's, as the command may change its user.
#include <fcntl.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <poll.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <csignal>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <tuple>
#include <vector>

namespace fs = std::filesystem;

namespace {

// Those that ask what a name stands for, or change that. The number of the argument with the name comes
// behind each; where that is empty, the one before it is a descriptor.
struct listed_call {
    std::uint32_t number;
    int name_at;
};
constexpr listed_call calls[] = {
    {SYS_open, 0},     {SYS_stat, 0},     {SYS_lstat, 0},     {SYS_unlink, 0},
    {SYS_rename, 1},   {SYS_openat, 1},   {SYS_openat2, 1},   {SYS_newfstatat, 1},
    {SYS_unlinkat, 1}, {SYS_renameat, 3}, {SYS_renameat2, 3},
};

}  // namespace

static std::string file_of(pid_t process, std::uint64_t descriptor) {
    std::error_code closed;
    const fs::path list = "/proc/" + std::to_string(process) + "/fd";
    return fs::read_symlink(list / std::to_string(static_cast<int>(descriptor)), closed).filename();
}

// A name as "/proc/self/fd/7" stands for what is open there.
static std::string file_named(pid_t process, std::uint64_t address) {
    char text[PATH_MAX] = "";
    // Not beyond the page, behind which there may be none.
    constexpr std::uint64_t page = 4096;
    const iovec here{text, sizeof text - 1};
    const iovec there[] = {{reinterpret_cast<void*>(address), page - address % page},
                           {reinterpret_cast<void*>(address - address % page + page), page}};
    process_vm_readv(process, &here, 1, there, 2, 0);
    const fs::path path = text;
    const bool is_descriptor = path.parent_path() == "/proc/self/fd";
    return is_descriptor ? file_of(process, std::strtoul(path.filename().c_str(), nullptr, 10))
                         : path.filename().string();
}

static bool is_about(const seccomp_notif& asked, const std::string& name) {
    const pid_t process = static_cast<pid_t>(asked.pid);
    const auto call =
        std::ranges::find(calls, static_cast<std::uint32_t>(asked.data.nr), &listed_call::number);
    const std::string named = file_named(process, asked.data.args[call->name_at]);
    return (named.empty() && call->name_at > 0 ? file_of(process, asked.data.args[0]) : named) == name;
}

// From now on somebody else is asked before each of these calls, also those of later programs.
static int ask_before_calls() {
    std::vector<sock_filter> filter{BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
    for (const auto& call : calls) {
        filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call.number, 0, 1));
        filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_USER_NOTIF));
    }
    filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
    const sock_fprog program{static_cast<unsigned short>(filter.size()), filter.data()};
    return static_cast<int>(
        syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, SECCOMP_FILTER_FLAG_NEW_LISTENER, &program));
}

// Serves them until all programs that began with this one have ended. Tells whether the chosen one has come.
static bool act_at_call(int listener, long chosen, const std::string& name, const char* line) {
    for (;;) {
        pollfd asking{listener, POLLIN, 0};
        poll(&asking, 1, -1);
        if (!(asking.revents & POLLIN)) return chosen <= 0;
        seccomp_notif asked{};
        if (ioctl(listener, SECCOMP_IOCTL_NOTIF_RECV, &asked) != 0) continue;
        if (is_about(asked, name) && --chosen <= 0 && chosen > -3) std::ignore = std::system(line);
        seccomp_notif_resp answer{asked.id, 0, 0, SECCOMP_USER_NOTIF_FLAG_CONTINUE};
        ioctl(listener, SECCOMP_IOCTL_NOTIF_SEND, &answer);
    }
}

int main(int count, char** words) {
    constexpr int listener = 100, failed = 2, no_such_call = 99;
    if (count < 5) return failed;
    // Both have the same descriptors until the command starts, so this one gets the listener.
    const long command = syscall(SYS_clone, CLONE_FILES | SIGCHLD, 0, 0, 0, 0);
    if (command == 0) {
        const int made = ask_before_calls();
        if (made >= 0 && dup3(made, listener, O_CLOEXEC) >= 0) execvp(words[4], words + 4);
        _exit(failed);
    }
    int status = 0;
    while (fcntl(listener, F_GETFD) < 0)
        if (waitpid(static_cast<pid_t>(command), &status, WNOHANG) != 0) return failed;
    const bool has_come = act_at_call(listener, std::atol(words[1]), words[2], words[3]);
    waitpid(static_cast<pid_t>(command), &status, 0);
    return !has_come ? no_such_call : WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}
