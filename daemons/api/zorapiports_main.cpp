// zorapiports FILE starts the ports server with the services of that file, zorapiports -s stops them all.
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <utility>

#include "daemons/api/api_daemon.h"
#include "daemons/api/ports.h"
#include "dbaccess/remote/daemons.h"
#include "dbaccess/remote/sockets.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/standard_files.h"

constexpr char service_name[] = "zorapiports";

static ports_server server;
static bool stops = false, starts_services = true;

[[noreturn]] static void end_process(int status) {
    remove_own_pid();
    std::exit(status);
}

// With the pid file gone nobody could stop the services any more.
[[noreturn]] static void end_with_services(int status) {
    for (const pid_t child : running_services()) {
        trace("killing pgrp %d", child);
        if (kill(-child, SIGTERM) != 0) trace("got errno %d killing pgrp", errno);
    }
    trace("pid %d terminating", getpid());
    end_process(status);
}

// --- the command line

[[noreturn]] static void usage() {
    for (const char* last : {"filename", "-s"})
        say_plainly("Usage: " + api_daemon.whoami + " [-p port] [-m max-conn] [-n] " + last);
    end_process(-1);
}

static int number_option(const char* value, int lowest, int highest, const char* what) {
    if (!value) usage();
    const std::optional<int> number = whole_number_of(value);
    if (number && *number >= lowest && *number <= highest) return *number;
    say("Illegal %s (%s)", what, value);
    end_process(-1);
}

// Gives the name of the ports file.
static std::string read_arguments(char** arguments) {
    for (; *arguments && **arguments == '-'; ++arguments) {
        const std::string_view word = *arguments;
        if (word == "-s")
            stops = true;
        else if (word == "-x")
            api_daemon.debug_mode = true;
        else if (word == "-n")
            starts_services = false;
        else if (word == "-v")
            api_daemon.verbose = true;
        else if (word == "-m")
            server.max_connections = number_option(*++arguments, 0, INT32_MAX, "max. connections amount");
        else if (word == "-p")
            server.port_number = number_option(*++arguments, lowest_api_port, UINT16_MAX, "port number");
        else
            usage();
    }
    if (stops ? arguments[0] != nullptr : !arguments[0] || arguments[1]) usage();
    return stops ? "" : arguments[0];
}

// --- clients

// Repeats a step with the server's socket until it succeeds, or ends the server. A port that is taken becomes
// free again, unless another server has it.
template <typename Step>
static void insist_on(Step succeeds) {
    constexpr int most_retries = 30;
    int told = 0;
    for (int retries = 0; !succeeds(static_cast<std::uint16_t>(server.port_number)); ++retries) {
        const int error = errno;
        const bool is_taken = error == EADDRINUSE;
        const bool is_last =
            retries == most_retries || (is_taken && running_daemon(api_daemon.pid_file) != 0);
        if (std::exchange(told, error) != error)
            say("%s", connection_error(error, static_cast<std::uint16_t>(server.port_number), service_name)
                          .c_str());
        if (is_last && is_taken) say_plainly("Address is currently in use - aborting!");
        if (is_last && !is_taken) say("aborting");
        if (is_last) end_with_services(-1);
        sleep(1);
        if (terminate_requested) end_with_services(SIGTERM);
    }
}

// -1 when none has come for a moment.
static int next_client() {
    int client = -1;
    insist_on([&](std::uint16_t port) {
        if (!listen_for_clients(port, service_name)) return false;
        return !client_comes_soon() || (client = open_client(port, service_name)) >= 0;
    });
    return client;
}

[[noreturn]] static void serve_clients() {
    while (!terminate_requested) {
        running_services();
        if (starts_services) look_after_apis(server);
        const int client = next_client();
        if (client < 0) continue;
        if (!api_daemon.debug_mode) api_daemon.verbose = false;
        if (api_daemon.debug_mode || fork_for_connection() == 0) {
            close_socket();
            for (api_port& service : server.api_services) service.listening = {};
            end_process(apiports_server_requests(server, client));
        }
        close(client);
    }
    close_socket();
    end_with_services(SIGTERM);
}

static void become_daemon() {
    constexpr unsigned grace_seconds = 120;  // for the process of a connection
    const detached now = detach();
    if (now == detached::no_fork) say("can't fork (errno=%d)", errno);
    if (now != detached::daemon) end_process(now == detached::daemon_runs ? 0 : -1);
    trace("API ports server started (pid=%d)", getpid());
    trap_daemon_signals(grace_seconds);
}

int main(int, char** argv) {
    fill_standard_files();
    api_daemon.whoami = argv[0];
    api_daemon.line_end = "\r\n";
    _batched = 1;
    get_talven();
    const std::string ports_file = read_arguments(argv + 1);
    const bool is_usual = server.port_number == default_ports_port;
    api_daemon.pid_file =
        talvenlib + service_name + (is_usual ? "" : std::to_string(server.port_number)) + ".pid";
    // Until the port is free: another server may be started at once.
    if (stops)
        stop_daemon(api_daemon.whoami, api_daemon.pid_file,
                    {.target = "grp", .whole_group = true, .seconds_to_end = 10});

    become_daemon();
    if (!load_api_ports(server, ports_file)) end_process(-1);
    // The port comes first: a second server must not get as far as the first one's pid file.
    insist_on([](std::uint16_t port) { return listen_for_clients(port, service_name); });
    if (starts_services && !initiate_apis(server)) end_with_services(-1);
    if (!write_own_pid())
        say("can't write '%s' (errno=%d), so -s won't stop this server", api_daemon.pid_file.c_str(), errno);
    announce_start();
    serve_clients();
}
