// zorcplog: the daemon that sends this machine's transaction logs to mirrors, each from a process of its own.
#include <signal.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "dbaccess/remote/daemons.h"
#include "dbaccess/remote/sockets.h"
#include "dbutil/roll/log_server.h"
#include "dbutil/roll/log_shipping.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"
#include "lib/text.h"

static std::string pid_file;

static void say(const std::string& text) {
    std::fprintf(stderr, "%s: %s\r\n", log_server_name.c_str(), terminal_text(text).c_str());
}

[[noreturn]] static void refuse(const std::string& text) {
    say(text);
    std::exit(-1);
}

static void stop_log_server() {
    const pid_t daemon = running_daemon(pid_file);
    if (daemon == 0) refuse("don't know pid of server daemon");
    // The negative pid addresses the daemon's whole process group, so connection processes in it
    // get the signal too.
    if (kill(-daemon, SIGTERM) != 0)
        refuse(text_format("error %d encountered killing pid %d", errno, daemon));
    say(text_format("server (pid %d) killed", daemon));
}

// Also the handler of SIGTERM: the daemon has nothing else that could be half done.
[[noreturn]] static void end_daemon(int status) {
    remove_pid_file();
    // Unlike exit, _exit runs no exit handlers and flushes no streams, which would be wrong inside
    // a signal handler.
    _exit(status);
}

static void detach() {
    const detached now = fork_daemon();
    if (now == detached::no_fork) refuse(text_format("can't fork (errno=%d)", errno));
    if (now != detached::daemon) std::exit(now == detached::daemon_runs ? 0 : -1);
    // With SIGCHLD ignored, an ended child leaves no zombie; with SIGPIPE ignored, a write to a
    // closed connection returns an error instead of killing the process.
    for (const int number : {SIGHUP, SIGINT, SIGUSR1, SIGUSR2, SIGABRT, SIGPIPE, SIGCHLD})
        signal(number, SIG_IGN);
    signal(SIGTERM, end_daemon);
}

static void start_connection(int client) {
    const pid_t child = fork_for_client(
        [](int error) { (error == EAGAIN ? say : log_failure)(text_format("can't fork (err=%d)", error)); });
    if (child < 0) end_daemon(-1);
    if (child > 0) return;
    // The child has inherited end_daemon as its handler, which would remove the daemon's pid file
    // when only this connection is stopped.
    signal(SIGTERM, SIG_DFL);
    close_socket();
    start_login_time();
    talk_to_slave(client);
}

// Closes the log after each message, so that it isn't held open between failures.
static void tell_failure(const std::string& text) {
    log_failure(text);
    close_failure_log();
}

[[noreturn]] static void master() {
    const daemon_port port{.number = ship_port,
                           .service = ship_service,
                           .most_failures = 31,
                           .on_start = [] { write_pid_file(log_server_name, pid_file); },
                           .tell = tell_failure};
    // The daemon closes its copy of the socket after each fork, while the child keeps its own. A
    // negative result of next_client ends the loop, and the daemon with it.
    for (int client; (client = next_client(port)) >= 0; close(client)) start_connection(client);
    end_daemon(-1);
}

int main(int count, char** arguments) {
    fill_standard_files();
    log_server_name = arguments[0];
    _batched = 1;
    hooks.message = say;
    zor_init();
    pid_file = talvenlib + "zorcplog.pid";
    // Handled before the super-user test, so for other users kill decides, and its refusal is told
    // with the errno.
    if (count == 2 && std::string_view(arguments[1]) == "-s") {
        stop_log_server();
        return 0;
    }
    if (count > 1) {
        std::fprintf(stderr, "Usage: %s [-s]\r\n", arguments[0]);
        return -1;
    }
    if (getuid() != 0) refuse("must run as super-user");
    // Tested before detach, so the caller still gets the exit status of the refusal: -1, which a
    // shell shows as 255.
    if (running_daemon(pid_file) != 0) refuse("program already running - ABORTING");
    detach();
    master();
}
