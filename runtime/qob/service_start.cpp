// The start of a service: its signals, its settings and directory, and the way to its peers.
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "curses/curses.h"
#include "dbaccess/dbaccess.h"
#include "dbaccess/remote/sockets.h"
#include "display/display.h"
#include "display/process/notices.h"
#include "lib/program_hooks.h"
#include "lib/site/error_log.h"
#include "lib/site/local_peer.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/text.h"
#include "runtime/program/signals.h"
#include "runtime/program/working_directory.h"
#include "runtime/qob/protocol/properties.h"
#include "runtime/qob/service.h"
#include "runtime/run_start.h"

qob_service qob;
volatile std::sig_atomic_t qob_busy = 0, qob_shutdown = 0;

// The daemons start services without a terminal, and mostly without -v.
static void tell(const std::string& line) {
    static error_log log;
    log.add("zorapi", line);
    if (started_with.verbose) std::fprintf(stderr, "%s\n", line.c_str());
}

[[noreturn]] static void give_up(const std::string& line) {
    tell(line);
    tidy_up(-1);
}

// --- signals

static void qob_on_term(int signal_number) {
    const bool lets_call_finish = qob_busy && !qob_shutdown;
    qob_shutdown = 1;
    if (lets_call_finish) {
        di_install_handler(SIGALRM, qob_on_term);
        alarm(qob_last_seconds);
    } else {
        run_signal = signal_number;
        must_backout = 1;  // of a wait for a lock
    }
}

static void set_up_process() {
    _no_output = 1;
    set_utab_tty("<api>");
    trap_sigs();
    if (started_with.debug_level == 0) setpgid(0, 0);
    di_install_handler(SIGTERM, qob_on_term, SA_RESTART);  // the call that it lets finish notices nothing
    for (const int signal_number : {SIGHUP, SIGINT, SIGUSR1, SIGUSR2, SIGABRT})
        di_install_handler(signal_number, SIG_IGN);
    di_install_handler(SIGCHLD, SIG_DFL);
    // There is no terminal to be lost: the write fails, and that is all. Children don't inherit a handler.
    di_install_handler(
        SIGPIPE, [](int) {}, SA_RESTART);
}

// --- settings

// The directory becomes the program's, with its .zor_db and its log.
static void enter_data_directory(const ZorAPIConfig& config) {
    const std::string directory = data_set_directory(config);
    if (!directory.empty() && !changedir(directory))
        tell("zorapi: The data set directory path '" + directory +
             (errno == ENOENT ? "' does not exist." : "' is invalid."));
    prg_main->directory = start_directory();
    qob.data_dir = base_name(prg_main->directory);
    map2lower(qob.data_dir);
}

static std::string own_service_line(const ZorAPIConfig& config) {
    const std::string& program = prg_main->arguments[0];
    for (const api_service_rec& service : config.services)
        if (!service.program.empty() && same_word(swap_environ(service.program), program))
            return service.program;
    give_up("zorapi: Unable to locate (" + program + ") in the configuration from the '" + api_config_path() +
            "' file");
}

// Behind the program's name its line may have parameters, which come before those of the command line. It is
// parted before it is expanded, as the manager does it: a folder may have blanks in its name.
static void take_service_line(std::string_view line, std::vector<std::string>& arguments) {
    std::vector<std::string> words;
    do {
        words.push_back(swap_environ(take_until(line, " \t")));
        skip_blanks(line);
    } while (!line.empty());
    arguments.erase(arguments.begin());
    arguments.insert(arguments.begin(), words.begin(), words.end());
}

static ZorAPIConfig read_configuration() {
    if (environment_text("TALVEN").empty()) give_up("zorapi: 'TALVEN' environment variable not set");
    const auto lines = ZorAPIConfig_ReadFromFile(api_config_path());
    if (!lines) give_up("zorapi: '" + api_config_path() + "' file not found");
    return ZorAPIConfig_Create(*lines, qob.data_set_name);
}

// --- for a broker

static int connect_to_broker(const ZorAPIConfig& config) {
    constexpr int default_port = 6800, attempts = 11;
    const std::string host = config.host.empty() ? default_qob_host : config.host;
    const int port = positive_or(config.port, default_port);
    for (int attempt = 1;; ++attempt) {
        const int socket = open_server(host, static_cast<std::uint16_t>(port), "zorapi", &run_signal);
        const int error = errno;
        if (run_signal != 0) tidy_up(run_signal);
        if (socket >= 0) return socket;
        tell(text_format("zorapi: Server '%s:%d' connection error (%d)", host.c_str(), port, error));
        if (error == EADDRINUSE) give_up(text_format("Address (%d) is currently in use - aborting!", port));
        if (attempt == attempts) give_up("zorapi: aborting");
        sleep(1);
    }
}

static int serve_broker() {
    constexpr int bytes_of_a_kilobit = 128;
    const ZorAPIConfig config = read_configuration();
    qob.timeout = positive_or(config.timeout, default_api_timeout);
    qob.throttle.bytes_a_second = std::int64_t{positive_or(config.max_kbps, 0)} * bytes_of_a_kilobit;
    enter_data_directory(config);
    qob.program = own_service_line(config);
    take_service_line(qob.program, prg_main->arguments);
    const int socket = connect_to_broker(config);
    qob_load_program();
    if (!is_rightful_server(socket, config.user, run_signal)) {
        if (run_signal != 0) tidy_up(run_signal);
        give_up("zorapi: who listens at the broker's address may not be the broker: name its User");
    }
    return qob_request_loop(socket);
}

// --- on a port

static void listen_at(std::uint16_t port) {
    if (!listen_for_clients(port, nullptr))
        give_up(errno == EADDRINUSE ? text_format("Address (%d) is currently in use - aborting!", port)
                                    : text_format("zorapi: Can't listen on port %d (errno=%d)", port, errno));
}

// The protocol has no log-in, so only those get in who could run the program as this user anyway.
static int serve_port() {
    const auto port = static_cast<std::uint16_t>(qob.own_port);
    enter_data_directory({});
    qob.program = prg_main->arguments[0];
    listen_at(port);  // before anybody else does, and before a command of the program could have the socket
    qob_load_program();
    while (!qob_shutdown && run_signal == 0) {
        listen_at(port);
        const int client = client_comes_soon() ? open_client(port, nullptr) : -1;
        if (client < 0) continue;
        if (find_local_peer(client).may_speak_for(geteuid()))
            qob_request_loop(client);
        else
            close(client);
    }
    return run_signal != 0 ? int{run_signal} : SIGTERM;
}

void qob_server_daemon() {
    set_up_process();
    tidy_up(qob.own_port != 0 ? serve_port() : serve_broker());
}
