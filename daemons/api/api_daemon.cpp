#include "daemons/api/api_daemon.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>

#include "dbaccess/remote/accounts.h"
#include "dbaccess/remote/daemons.h"
#include "display/process/notices.h"
#include "lib/descriptor.h"
#include "lib/site/paths.h"
#include "lib/terminal_text.h"
#include "lib/text.h"

api_daemon_state api_daemon;

// --- messages

void say_plainly(const std::string& line) {
    write_all(STDERR_FILENO, terminal_text(line) + api_daemon.line_end);
}

void say(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    say_plainly(api_daemon.whoami + ": " + text_vformat(format, arguments));
    va_end(arguments);
}

void trace(const char* format, ...) {
    if (!api_daemon.verbose) return;
    std::va_list arguments;
    va_start(arguments, format);
    say("%s", text_vformat(format, arguments).c_str());
    va_end(arguments);
}

// --- the daemon's own process

detached detach() {
    if (api_daemon.debug_mode) return detached::daemon;
    const detached now = fork_daemon();
    if (now != detached::daemon) return now;
    for (const int signal_number : {SIGHUP, SIGINT}) di_install_handler(signal_number, SIG_IGN);
    return now;
}

bool write_own_pid() {
    const bool written = save_pid_file(api_daemon.pid_file);
    if (written) api_daemon.wrote_pid = getpid();
    return written;
}

// A successor that was started right behind `-s` may have put its own file there already.
void remove_own_pid() {
    if (api_daemon.wrote_pid == getpid() && running_daemon(api_daemon.pid_file) == 0)
        unlink(api_daemon.pid_file.c_str());
}

volatile std::sig_atomic_t terminate_requested = 0, final_signal = 0;
static unsigned grace = 0;

static void flag_port_killed(int signal_number) {
    if (terminate_requested) {
        final_signal = signal_number;
        return;
    }
    terminate_requested = 1;
    di_install_handler(SIGALRM, flag_port_killed);
    alarm(grace);
}

void trap_daemon_signals(unsigned grace_seconds) {
    grace = grace_seconds;
    di_install_handler(SIGTERM, flag_port_killed);
    // With SIGPIPE the daemon would end, and leave its services behind, when nobody reads its messages.
    for (const int signal_number : {SIGUSR1, SIGUSR2, SIGABRT, SIGPIPE})
        di_install_handler(signal_number, SIG_IGN);
    di_install_handler(SIGCHLD, SIG_DFL);
}

// --- its children

static std::vector<pid_t> services, connections, stopped;

// Services that may finish a call first end with the signal's number.
static bool is_in_order(int status) {
    return WIFSIGNALED(status) ? WTERMSIG(status) == SIGTERM
                               : WEXITSTATUS(status) == 0 || WEXITSTATUS(status) == SIGTERM;
}

const std::vector<pid_t>& running_services() {
    int status;
    for (pid_t ended; (ended = waitpid(-1, &status, WNOHANG)) > 0;) {
        const bool is_service = std::erase(services, ended) > 0;
        std::erase(connections, ended);
        if (is_service && is_in_order(status)) stopped.push_back(ended);
    }
    return services;
}

bool was_ended(pid_t service) {
    return std::ranges::find(stopped, service) != stopped.end();
}

pid_t fork_patiently() {
    for (;;) {
        const pid_t child = fork();
        if (child >= 0) return child;
        if (errno != EAGAIN || terminate_requested) break;
        sleep(1);
        running_services();  // those that have ended take up room
    }
    say("can't fork (err=%d)", errno);
    return -1;
}

pid_t fork_for_connection() {
    constexpr std::size_t most = 100;
    running_services();
    if (connections.size() >= most) {
        kill(connections[0], SIGKILL);
        waitpid(connections[0], nullptr, 0);
        connections.erase(connections.begin());
    }
    const pid_t child = fork_patiently();
    if (child > 0) connections.push_back(child);
    return child;
}

static bool become_user(const std::string& login) {
    const std::optional<account> user = find_account(login);
    if (!user) {
        say("Unknown user '%s'", login.c_str());
        return false;
    }
    if (geteuid() != 0 && getuid() == user->user) return true;  // and may not even set the groups that he has
    const int error = become(*user);
    if (error != 0) say("Can't setuid/setgid for '%s' (errno=%d)", login.c_str(), error);
    const std::string folder = current_directory();
    const bool is_lost = error == 0 && leave_closed_folder() && environment_text("DATADIR").empty();
    if (is_lost) say("'%s' is closed to '%s'", folder.c_str(), login.c_str());
    replace_kept_files();
    return error == 0 && !is_lost;
}

// The service can be stopped from its first moment: both sides make its group, and a SIGTERM that the
// daemon's handler took before the new program runs is not lost.
pid_t start_service(const std::string& login, const std::function<void()>& run) {
    const pid_t child = fork_patiently();
    if (child < 0) return -1;
    setpgid(child, child);
    if (child > 0) {
        std::erase(stopped, child);  // an earlier one of that number
        return services.emplace_back(child);
    }
    restore_signals();
    if (!terminate_requested && (login.empty() || become_user(login))) run();
    _exit(255);
}

void execute(const std::vector<std::string>& arguments) {
    std::vector<char*> pointers;
    for (const std::string& argument : arguments) pointers.push_back(const_cast<char*>(argument.c_str()));
    pointers.push_back(nullptr);
    execv(pointers[0], pointers.data());
}
