// zorapimgr [-v] [-x] [dataset] starts the manager of a dataset's services, zorapimgr -s [dataset] stops it.
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdlib>

#include "daemons/api/api_daemon.h"
#include "daemons/api/manager.h"
#include "dbaccess/remote/daemons.h"
#include "dbaccess/remote/sockets.h"
#include "lib/program_hooks.h"
#include "lib/site/local_peer.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/standard_files.h"
#include "lib/text.h"

constexpr int grace_seconds = 10;
static api_manager manager;

[[noreturn]] static void end_manager(int status) {
    stop_services();
    remove_own_pid();
    trace("pid (%d) terminating", getpid());
    std::exit(status);
}

[[noreturn]] static void give_up(const std::string& why) {
    say("%s", why.c_str());
    end_manager(-1);
}

// True for -s.
static bool read_arguments(char** arguments) {
    bool stops = false;
    for (; *arguments && **arguments == '-'; ++arguments) {
        const std::string_view word = *arguments;
        bool* const flag = word == "-s"   ? &stops
                           : word == "-x" ? &api_daemon.debug_mode
                           : word == "-v" ? &api_daemon.verbose
                                          : nullptr;
        if (!flag) {
            say_plainly("Usage: " + api_daemon.whoami + " [-v][-x] [dataset]");
            say_plainly("Usage: " + api_daemon.whoami + " -s [dataset]");
            end_manager(-1);
        }
        *flag = true;
    }
    if (*arguments) manager.dataset_name = *arguments;
    return stops;
}

// --- settings

static ZorAPIConfig read_configuration() {
    if (environment_text("TALVEN").empty()) give_up("'TALVEN' environment variable not set. Aborting !!!");
    const std::string path = api_config_path();
    const auto lines = ZorAPIConfig_ReadFromFile(path);
    if (!lines) give_up("'" + path + "' file not found. Aborting !!!");
    ZorAPIConfig config = ZorAPIConfig_Create(*lines, manager.dataset_name);
    trace("Now parsing the configuration file (%s)", path.c_str());
    if (!load_services(manager, config.services))
        give_up("Error in parsing the configuration file (" + path + ")");
    trace("Successfully parsed the configuration file (%s)", path.c_str());
    return config;
}

static void take_settings(const ZorAPIConfig& config) {
    if (config.host.empty())
        trace("No broker name provided, defaulting to (%s)", manager.qob_host.c_str());
    else
        manager.qob_host = config.host;
    if (config.port.empty()) trace("No port number provided, defaulting to (%d)", manager.qob_port);
    manager.qob_port = positive_or(config.port, manager.qob_port);
    manager.qob_user = config.user;
    const std::string directory = data_set_directory(config);
    if (!directory.empty() && chdir(directory.c_str()) != 0)
        trace("The data set directory path '%s' %s.", directory.c_str(),
              errno == ENOENT ? "does not exist" : "is invalid");
    if (config.max_connections.empty())
        trace("No maximum connections provided, defaulting to (%d)", manager.max_connections);
    manager.max_connections = positive_or(config.max_connections, manager.max_connections);
    manager.api_timeout = positive_or(config.timeout, manager.api_timeout);
    manager.data_set_dir = base_name(current_directory());
    map2lower(manager.data_set_dir);
}

static void tell_settings() {
    trace("QOB server host name is (%s)", manager.qob_host.c_str());
    trace("QOB server port number is (%d)", manager.qob_port);
    int count = 0;
    for (const api_service& service : manager.api_servers)
        trace("QOB service application (%d) is '%s'", count++, service.program.c_str());
    trace("QOB data set current directory is (%s)", current_directory().c_str());
    trace("QOB data set maximum connections is (%d)", manager.max_connections);
    trace("QOB data set API timeout is (%d seconds)", manager.api_timeout);
    if (manager.max_connections < count)
        say("WARNING: Number of API services greater than allowed socket connections!");
}

// --- the daemon

static void become_daemon() {
    const detached now = detach();
    if (now == detached::no_fork) give_up(text_format("Fork failure. Aborting !!! (errno=%d)", errno));
    if (now != detached::daemon) end_manager(now == detached::daemon_runs ? 0 : -1);
    trap_daemon_signals(grace_seconds);
    // With its pid file taken over, nobody could stop the first manager and its services.
    if (const pid_t other = running_daemon(api_daemon.pid_file))
        give_up(text_format("QOB API manager already running (pid=%d). Aborting !!!", other));
    if (!write_own_pid()) give_up("Error creating the '" + api_daemon.pid_file + "' file. Aborting !!!");
    say("QOB API manager started (pid=%d)", getpid());
    announce_start();
}

// -1 when the manager is to end.
static int connect_to_broker() {
    const char* const host = manager.qob_host.c_str();
    const int port = manager.qob_port;
    say("Attempting connection to '%s:%d'", host, port);
    while (!terminate_requested) {
        const int socket =
            open_server(host, static_cast<std::uint16_t>(port), "zorapi", &terminate_requested);
        if (socket >= 0) {
            say("Successful connection to '%s:%d'", host, port);
            return socket;
        }
        trace("Server '%s:%d' connection error (%d)", host, port, errno);
        if (socket == unknown_host) sleep(1);  // this refusal has taken no time
        running_services();
    }
    return -1;
}

// Services keep running while the broker is away.
[[noreturn]] static void serve_brokers() {
    while (!terminate_requested) {
        const int socket = connect_to_broker();
        if (socket < 0) break;
        const auto earliest_return = std::chrono::steady_clock::now() + std::chrono::seconds(1);
        if (!is_rightful_server(socket, manager.qob_user, terminate_requested)) {
            close(socket);
            if (terminate_requested) break;
            say("Who listens at the broker's address may not be the broker: name its User");
            sleep(30);
            continue;
        }
        if (!api_server_requests(manager, socket)) end_manager(0);
        // A relay whose broker is down takes every connection and drops it at once.
        if (!terminate_requested && std::chrono::steady_clock::now() < earliest_return) sleep(1);
        if (terminate_requested) trace("Exit get_api_request with kill signal");
    }
    trace("pid (%d) kill signal received", getpid());
    if (final_signal != 0) end_manager(final_signal);
    give_up("API Manager shutting down");
}

int main(int, char** argv) {
    fill_standard_files();
    api_daemon.whoami = argv[0];
    _batched = 1;
    zor_ctrl();
    get_talven();
    const bool stops = read_arguments(argv + 1);
    api_daemon.pid_file =
        talvenlib +
        (manager.dataset_name.empty() ? "zorapimgr.pid" : "zorapimgr_" + manager.dataset_name + ".pid");
    if (stops)
        stop_daemon(api_daemon.whoami, api_daemon.pid_file,
                    {.cannot = "Can't",
                     .ended = "terminated",
                     .target = "group",
                     .line_end = "\n",
                     .whole_group = true,
                     .seconds_to_end = grace_seconds});
    take_settings(read_configuration());
    tell_settings();
    become_daemon();
    serve_brokers();
}
