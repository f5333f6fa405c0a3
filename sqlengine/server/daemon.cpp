// The server's command line, its start, the accepting of connections, and the end of each of its processes.
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/permissions.h"
#include "dbaccess/remote/accounts.h"
#include "dbaccess/remote/daemons.h"
#include "dbaccess/remote/sockets.h"
#include "display/process/notices.h"
#include "lib/program_hooks.h"
#include "lib/site/password_file.h"
#include "lib/site/passwords.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/terminal_text.h"
#include "lib/text.h"
#include "sqlengine/return_point.h"
#include "sqlengine/server/connection.h"
#include "sqlengine/server/server.h"
#include "sqlengine/server/trace.h"

// The name under which next_client gets this service, whichever port the options choose.
constexpr char service[] = "zordbc";

static std::string whoami;
// Wider than a port's sixteen bits, so that choose_port can see a sum beyond 65535 before
// accept_clients narrows it.
static int port_number = odbc_port;
static bool debugging = false, stopping = false;

[[gnu::format(printf, 1, 2)]] static void complain(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = terminal_text(text_vformat(format, arguments));  // some comes from clients
    std::fprintf(stderr, "%s: %s\r\n", whoami.c_str(), text.c_str());
    va_end(arguments);
}

// --- the end

// Without the C library's formatting, for signal handlers.
static void trace_exit(int status) {
    // Long enough for the worst case: the texts take 10 and 5 characters, two 32-bit numbers at
    // most 11 each, and the closing bracket and line end 2, together 39. The limit given to
    // to_chars keeps the last two places free for those two.
    std::array<char, 64> line{};
    char* end = line.data();
    const auto add = [&](std::string_view text, int number) {
        end = std::to_chars(std::ranges::copy(text, end).out, &line.back() - 1, number).ptr;
    };
    add("Exit (pid=", getpid());
    add(",ret=", status);
    *end++ = ')';
    *end++ = '\n';
    write_trace_text({line.data(), end});
}

[[noreturn]] static void end_process(int status) {
    static bool ending = false;  // closing something may fail and lead here again
    if (!std::exchange(ending, true)) {
        // From here a failing step must not throw to a return point. It comes back to this
        // function instead, finds ending set and goes straight to exit.
        can_jump = false;
        trace_exit(status);
        // A session clears the message before its usual end, so what is left here belongs to a
        // failure that has not been told yet. It has to be written before close_trace.
        if (status != 0 && !odbc_err_msg.empty()) {
            complain("%s", odbc_err_msg.c_str());
            write_trace("%s\r\n", odbc_err_msg.c_str());
        }
        close_trace();
        debfinish();
        db_perm_close();
        close_dict();
        io_terminate(status);
        close_connection();
        end_utab();
    }
    std::exit(status);
}

// Installed as hooks.tidy_up. While can_jump is set, a failure unwinds as request_failed and the
// process lives on; otherwise it ends the process with this status.
static void return_or_end(int status) {
    if (can_jump) throw request_failed{};
    end_process(status);
}

// The daemon has nothing to put in order, and a process that has crashed can't be trusted to. The record of
// a session is free when its process is gone.
static void end_at_once(int signal) {
    // The signal's number serves as the exit status, so SIGTERM is traced as ret=15. The _exit
    // after it runs no exit handlers and no destructors.
    trace_exit(signal);
    _exit(signal);
}

// Called once with end_at_once for the daemon and again in each session with end_connection_soon,
// since a forked child inherits the daemon's handlers. SIGHUP and SIGINT count only while
// debugging.
static void set_ending_signals(void (*handler)(int)) {
    for (const int number : {SIGTERM, SIGXCPU}) di_install_handler(number, handler);
    for (const int number : {SIGHUP, SIGINT}) di_install_handler(number, debugging ? handler : SIG_IGN);
}

// --- connections

[[noreturn]] static void serve_connection(int client) {
    client_fd = client;
    set_ending_signals(end_connection_soon);
    close_socket();
    odbc_login(debugging);
    odbc_requests();
    // The reason for a failed request has gone to the client with its reply. Left here, it would
    // be reported again by end_process if a signal gives a status other than 0.
    odbc_err_msg.clear();
    tidy_up(ending_signal);
}

static void start_connection(int client) {
    zor_encrypt_seed();  // the children of one second must not all begin with the same one
    // While debugging there is no fork: child is 0, this same process serves the one client, and
    // it ends with him because serve_connection doesn't return.
    const pid_t child = debugging ? 0 : fork_for_client([](int error) {
        write_trace("fork errno=%d\n", error);
        complain("can't fork (err=%d)", error);
    });
    if (child == 0) serve_connection(client);
    if (child < 0) tidy_up(-1);
    // The child has its own copy of the descriptor. Without this the daemon would use up one for
    // each client, and a connection would stay open after its session had ended.
    close(client);
}

// The number is in hexadecimal: port 8000, unless it is odbc_port, gives zordbc1f40.pid. A server
// on another port is therefore stopped by -s only together with the same port options.
static std::string pid_file() {
    return talvenlib + (port_number == odbc_port ? "zordbc.pid" : text_format("zordbc%x.pid", port_number));
}

static void start_serving() {
    if (!debugging) write_pid_file(whoami, pid_file());
    write_trace("ODBC Server started (pid=%d)\n", getpid());
}

[[noreturn]] static void accept_clients() {
    const daemon_port port{.number = static_cast<std::uint16_t>(port_number),
                           .service = service,
                           .most_failures = 11,
                           .on_start = start_serving,
                           .tell = [](const std::string& text) { complain("%s", text.c_str()); }};
    // Ends only on a negative descriptor. A child never comes back into this loop.
    for (int client; (client = next_client(port)) >= 0;) start_connection(client);
    complain("aborting");
    tidy_up(-1);
}

// --- the start

[[noreturn]] static void odbc_usage() {
    std::fprintf(stderr, "Usage: %s [-p <port>] [-s] [-c #]\r\n", whoami.c_str());
    tidy_up(-1);
}

// A small number counts from the port so far.
static void choose_port(std::string_view text) {
    constexpr unsigned last_connection = 100, first_port = 1000;
    std::uint16_t number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    // With -p 5000 -c 3 the result is 5003, but with -c 3 -p 5000 it is 5000, since the later
    // option replaces the sum. Text that is no number, or one above 65535, leaves number at 0 and
    // is caught by error below; 101 to 999 are refused, and so is 65500 plus 50.
    port_number = number <= last_connection ? port_number + number : number;
    if (error == std::errc{} && end == text.end() && (number <= last_connection || number >= first_port) &&
        port_number <= UINT16_MAX)
        return;
    complain("Illegal connection/port number (%s)", std::string(text).c_str());
    tidy_up(-1);
}

static void read_options(int count, char** arguments) {
    for (int i = 1; i < count; ++i) {
        const std::string_view option = arguments[i];
        // A -p or -c at the end of the line, without its value, falls through to the usage.
        if ((option == "-p" || option == "-c") && i + 1 < count) {
            choose_port(arguments[++i]);
        } else if (option == "-s") {
            // Only noted here, because a -p may still follow and decides which pid file is meant.
            stopping = true;
        } else if (option == "-x") {
            debugging = true;
        } else if (option != "-t") {
            odbc_usage();
        } else if (!open_trace()) {
            std::fputs("Can't open trace file\n", stderr);
            tidy_up(-1);
        }
    }
}

// Sessions go into a directory of their client's choice: from there it must be the same installation, with
// the same permission file.
static void find_installation() {
    get_talven();
    if (talvendir.starts_with('/')) return;
    // A relative talven, started in /srv, becomes /srv/talven. The second get_talven then works
    // from the absolute name.
    setenv("TALVEN", std::filesystem::absolute(talvendir).c_str(), 1);
    get_talven();
}

// Others may have written its files: they are opened as their owner would, by a process that then ends.
static bool can_open_dictionary(const std::string& name) {
    const pid_t child = fork();
    if (child == 0) {
        if (const int error = getuid() == 0 ? become(dict_owner(name)) : 0) {
            complain("can't work as the owner of '%s' (errno=%d)", name.c_str(), error);
            _exit(-1);
        }
        // The result isn't looked at: a failure has to arrive through tidy_up, which ends this
        // child with a status other than 0.
        open_dict(name, true);
        close_dict();
        io_terminate(0);
        _exit(0);
    }
    int status = -1;
    while (wait_for_users_child(child, status) < 0 && errno == EINTR) continue;
    // The whole wait status is compared, so a child killed by a signal counts as a failure like
    // one that left with an error.
    return status == 0;
}

static void check_dictionary() {
    const std::string name = environment_text("ZORDICT");
    if (name.empty()) {
        std::fprintf(stderr, "\n%s: ZORDICT environment not set!\r\n\n", whoami.c_str());
        tidy_up(-1);
    }
    // Set before any fork, so that the trial children and the later sessions inherit it.
    to_open = dict_opens_objects | dict_opens_fields | dict_opens_records | dict_opens_keys;
    if (name.find(':') != name.npos) return;  // on a file server, which only lets the users in
    for (const char* variable : {"ZORUSRDICT", "ZORDISTDICT", "ZORDICT"})
        if (const std::string dictionary = environment_text(variable);
            !dictionary.empty() && !can_open_dictionary(dictionary))
            tidy_up(-1);
}

static void close_old_passwords() {
    const old_passwords found = move_old_passwords();
    if (found == old_passwords::moved)
        complain("all users could read the passwords in lib/zoruser: give new ones with zorpwd");
    if (found == old_passwords::failed)
        complain("can't keep passwords in '%s' (errno=%d)", password_file().c_str(), errno);
}

static void detach() {
    if (getuid() != 0) {
        complain("must run as super-user");
        tidy_up(-1);
    }
    const detached now = fork_daemon();
    if (now == detached::no_fork) {
        complain("can't fork (errno=%d)", errno);
        tidy_up(-1);
    }
    // Only the daemon returns from here. The process that was started leaves with 0 if the daemon
    // runs and otherwise with -1, which a shell sees as 255.
    if (now != detached::daemon) _exit(now == detached::daemon_runs ? 0 : -1);
}

int run_odbc_server(int count, char** arguments) {
    whoami = arguments[0];
    _batched = 1;
    find_installation();
    db_install_hooks();
    install_error_notes();
    // Must come before the options are read, as a wrong one already ends through tidy_up.
    hooks.tidy_up = return_or_end;
    read_options(count, arguments);
    if (stopping) stop_daemon(whoami, pid_file());
    // Done before detach, so that a dictionary that can't be opened still shows in the exit status
    // of the command.
    check_dictionary();

    if (getuid() == 0) close_old_passwords();
    if (!debugging) detach();
    set_ending_signals(end_at_once);
    di_install_handler(SIGSEGV, end_at_once);
    // With SIGCHLD ignored the system clears away ended sessions without a wait. That must not
    // happen before check_dictionary, which needs the status of its children. With SIGPIPE
    // ignored, writing to a client that has gone fails with an error instead of killing the
    // process.
    for (const int number : {SIGUSR1, SIGUSR2, SIGABRT, SIGCHLD, SIGPIPE, SIGXFSZ})
        di_install_handler(number, SIG_IGN);
    zor_ctrl();
    accept_clients();
}
