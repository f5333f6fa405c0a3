// Starting programs: finding them, giving up rights, scripts without a header, and waiting with the
// screen aside.
#include "display/process/child_process.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <utility>

#include "display/internal.h"
#include "display/process/notifications.h"
#include "lib/descriptor.h"
#include "lib/lock_wait.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/processes.h"
#include "lib/site/session_table.h"

// For the next start only: the child keeps the rights that this program has and its user lacks.
static bool keep_rights_once;

static std::vector<char*> pointers(const arg_vector& texts) {
    std::vector<char*> result;
    for (const std::string& text : texts) result.push_back(const_cast<char*>(text.c_str()));
    result.push_back(nullptr);
    return result;
}

// The file of a program that the user may run; empty when there is none.
static std::string find_program(const std::string& program, bool keep_rights) {
    std::string file;
    if (!keep_rights || (geteuid() == getuid() && getegid() == getgid()))
        file = find_program_file(program, environment_text("PATH"));
    else if (program.starts_with('/'))  // the user must not choose what runs with raised rights
        file = program;
    else if (program.find('/') == program.npos && !talvenbin.empty())
        file = talvenbin + program;
    return !file.empty() && access(file.c_str(), X_OK) == 0 ? file : std::string();
}

// What runs a file that the system doesn't take as a program.
static std::string shell_name(const std::string& file) {
    std::array<char, 259> head{};
    const int descriptor = open(file.c_str(), O_RDONLY | O_CLOEXEC);
    const ssize_t length = descriptor >= 0 ? read(descriptor, head.data(), head.size()) : 0;
    if (descriptor >= 0) close(descriptor);
    const std::string_view text(head.data(), std::max<ssize_t>(length, 0));
    if (text.starts_with("#!")) {
        const std::size_t start = std::min(text.find_first_not_of(" \t", 2), text.size());
        std::size_t end = start;
        while (end < text.size() && static_cast<unsigned char>(text[end]) > ' ') end++;
        const std::string interpreter(text.substr(start, end - start));
        if (!interpreter.empty() && access(interpreter.c_str(), X_OK) == 0) return interpreter;
    }
    return "/bin/sh";
}

namespace {

// Everything an exec needs.
struct prepared_program {
    std::string file;
    arg_vector arguments, script_arguments;
    std::vector<char*> argv, script_argv, environment;

    prepared_program(std::string found, const arg_vector& given, const arg_vector* given_environment)
        : file(std::move(found)), arguments(given), script_arguments{shell_name(file), file} {
        if (!given.empty()) script_arguments.insert(script_arguments.end(), given.begin() + 1, given.end());
        argv = pointers(arguments);
        script_argv = pointers(script_arguments);
        if (given_environment) environment = pointers(*given_environment);
    }

    // The start takes what execve() takes, and returns an error number.
    template <class Start>
    int run(Start start) {
        char** variables = environment.empty() ? environ : environment.data();
        const int error = start(file.c_str(), argv.data(), variables);
        // No header, or one that names a missing interpreter.
        if (error != ENOEXEC && error != ENOENT) return error;
        return start(script_arguments[0].c_str(), script_argv.data(), variables);
    }
};

}  // namespace

// Groups go first: without the user's rights they couldn't be changed any more.
static bool drop_rights() {
    const gid_t group = getgid();
    const uid_t user = getuid();
    return setresgid(group, group, group) == 0 && setresuid(user, user, user) == 0;
}

static void flush_output() {
    di_end_batch_line();
    std::fflush(nullptr);
    hooks.write_out_reports();
}

int fexec(const std::string& program, const arg_vector& arguments, const arg_vector* environment) {
    const bool keep_rights = std::exchange(keep_rights_once, false);
    const std::string file = find_program(program, keep_rights);
    if (file.empty()) return -1;
    prepared_program prepared(file, arguments, environment);
    flush_output();
    // Unlike a fork, this costs the same however much memory this program has.
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(
        &attributes, static_cast<short>(POSIX_SPAWN_SETSIGDEF | (keep_rights ? 0 : POSIX_SPAWN_RESETIDS)));
    sigset_t alarm;  // an ignored one would stay ignored in the program
    sigemptyset(&alarm);
    sigaddset(&alarm, SIGALRM);
    posix_spawnattr_setsigdefault(&attributes, &alarm);
    pid_t child = -1;
    const int error = prepared.run([&](const char* path, char* const* words, char* const* variables) {
        return posix_spawn(&child, path, nullptr, &attributes, words, variables);
    });
    posix_spawnattr_destroy(&attributes);
    if (error == 0) return child;
    message("Can't exec %s (errno=%d)", file.c_str(), error);
    return -1;
}

// The signal can come at any moment, so its coming alone is no sure end of a wait. What a program still
// starts on its way out may finish.
static void end_with_program(int child) {
    if (program_is_ending()) return;
    const file_descriptor running = hold_process(child);
    struct pollfd end = {running.get(), POLLIN, 0};
    constexpr int pause = 200;  // milliseconds
    while (running && poll(&end, 1, pause) <= 0)
        if (program_is_ending()) {
            kill(child, SIGTERM);
            return;
        }
}

int di_wait_for_child(int child) {
    int status = 0;
    while (waitpid(child, &status, 0) < 0)
        if (errno != EINTR) return 0;
    return status;
}

int shell_status(int wait_status) {
    return WIFSIGNALED(wait_status) ? 128 + WTERMSIG(wait_status) : WEXITSTATUS(wait_status);
}

static void take_no_notice(int) {}

ignored_interrupts::ignored_interrupts() : interrupt(), quit(), suspend() {
    // Unlike an ignored signal, one with a handler is the child's own again.
    struct sigaction none {};
    none.sa_handler = take_no_notice;
    for (auto& [signal_number, before] : {std::pair(SIGINT, &interrupt), std::pair(SIGQUIT, &quit)}) {
        sigaction(signal_number, nullptr, before);
        if (before->sa_handler != SIG_IGN) sigaction(signal_number, &none, nullptr);
    }
    // The child inherits this one: no shell stands behind the program that could wake a stopped child.
    none.sa_handler = SIG_IGN;
    sigaction(SIGTSTP, &none, &suspend);
}

ignored_interrupts::~ignored_interrupts() {
    sigaction(SIGINT, &interrupt, nullptr);
    sigaction(SIGQUIT, &quit, nullptr);
    sigaction(SIGTSTP, &suspend, nullptr);
}

static int run_and_wait(const std::string& program, const arg_vector& arguments,
                        const arg_vector* environment, bool ends_with_program) {
    signal(SIGCHLD, SIG_DFL);  // a child whose end is ignored can't be waited for
    const ignored_interrupts for_the_child;
    const int child = fexec(program, arguments, environment);
    if (child < 0) return -1;
    if (ends_with_program) end_with_program(child);
    return di_wait_for_child(child);
}

int fexecw(const std::string& program, const arg_vector& arguments, const arg_vector* environment) {
    return run_and_wait(program, arguments, environment, false);
}

int fexecu(const std::string& program, const arg_vector& arguments, const arg_vector* environment) {
    keep_rights_once = true;
    return fexecw(program, arguments, environment);
}

int xfexecw(const std::string& program, const arg_vector& arguments, const arg_vector* environment) {
    if (!hooks.x_windows()) return fexecw(program, arguments, environment);
    arg_vector in_terminal = {"xterm", "-e", program};
    if (!arguments.empty()) in_terminal.insert(in_terminal.end(), arguments.begin() + 1, arguments.end());
    return fexecw("xterm", in_terminal, environment);
}

int overlay(const std::string& program, const arg_vector& arguments, const arg_vector* environment) {
    const bool keep_rights = std::exchange(keep_rights_once, false);
    const std::string file = find_program(program, keep_rights);
    if (file.empty()) return -1;
    prepared_program prepared(file, arguments, environment);
    flush_output();
    if (keep_rights || drop_rights())
        prepared.run([](const char* path, char* const* words, char* const* variables) {
            execve(path, words, variables);
            return errno;
        });
    return -1;
}

namespace {

enum class child_kind {
    plain,
    in_own_terminal,  // where there are windows
    converter,        // ends with this program
};

}  // namespace

static int run_with_screen_aside(const arg_vector& arguments, child_kind kind) {
    const bool was_safe = is_safe;
    not_safe();
    if (get_utab_entry(tab_rec).program == "zorwrite") no_io_sig();
    const ignored_interrupts for_the_child;
    if (main_win || hooks.own_screens) tmp_end_disp_int();
    const int status = kind == child_kind::in_own_terminal
                           ? xfexecw(arguments[0], arguments)
                           : run_and_wait(arguments[0], arguments, nullptr, kind == child_kind::converter);
    if (hooks.own_screens) {
        wrefresh(curscr);  // as it was: not all that such a program draws is in a list of windows
    } else {
        disp_refresh_all(1);
    }
    if (was_safe) safe();
    return status;
}

static int run_child(const arg_vector& arguments, child_kind kind) {
    if (arguments.empty()) return -1;
    const int status = run_with_screen_aside(arguments, kind);
    if (status == -1) {
        const bool in_xterm = kind == child_kind::in_own_terminal && hooks.x_windows();
        message("Can't execute '%s%s'", in_xterm ? "xterm " : "", arguments[0].c_str());
        ackmsg();
        return -1;
    }
    put_back_utab();
    return status;
}

int do_childw(const arg_vector& arguments) {
    return run_child(arguments, child_kind::plain);
}

int do_converter(const arg_vector& arguments) {
    return run_child(arguments, child_kind::converter);
}

int do_child(const arg_vector& arguments) {
    return do_childw(arguments);
}

int xwin_do_child(const arg_vector& arguments) {
    return run_child(arguments, child_kind::in_own_terminal);
}

int xwin_do_childw(const arg_vector& arguments) {
    return xwin_do_child(arguments);
}

int shell(const std::string& command) {
    arg_vector arguments = {environment_text("SHELL")};
    if (arguments[0].empty()) arguments[0] = "/bin/sh";
    if (!command.empty()) arguments.insert(arguments.end(), {"-c", command});
    const scoped_value<bool> cursor_stays(_endmove, false);
    const int status = run_with_screen_aside(arguments, child_kind::plain);
    put_back_utab();
    return status;
}
