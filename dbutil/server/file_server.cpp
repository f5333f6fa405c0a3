// The daemon itself: its start, the processes it makes for connections, and their bytes.
//
// Connection processes have SIGTERM blocked but for the time in which they wait for their client. So a
// change of a file is never cut in half, and what a session has open is closed by ordinary code.
#include "dbutil/server/file_server.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>
#include <csignal>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <string_view>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "dbaccess/drivers/plain_files.h"
#include "dbaccess/log/trans_log.h"
#include "dbaccess/remote/daemons.h"
#include "dbaccess/remote/server_link.h"
#include "dbaccess/remote/sockets.h"
#include "dbutil/server/multiplexer.h"
#include "display/process/notices.h"
#include "lib/program_hooks.h"
#include "lib/site/error_log.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/terminal_text.h"
#include "lib/text.h"

server_process server_state;

constexpr int write_seconds = 60;

static std::string pid_file;
static volatile sig_atomic_t must_end = 0;

constexpr io_int_entry server_drivers[] = {
    {'I', io_cisam},  {'S', io_fix},      {'T', io_text},      {'E', io_raw_line},   {'X', io_dir},
    {'B', io_binary}, {'P', io_raw_line}, {'C', io_cisam_dat}, {'t', io_fixed_text}, {'D', io_dbseq},
};

void server_message(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = text_vformat(format, arguments);
    va_end(arguments);
    // Some of it comes from files and clients.
    std::fprintf(stderr, "%s: %s\r\n", server_state.name.c_str(), terminal_text(text).c_str());
}

void end_server_process(int status) {
    static bool ending = false;
    if (!ending) {
        ending = true;
        if (tr_is_open() && io_cisam({.op = io_op::roll_back}) != 0 && tr_half_undone)
            error_log().add(server_state.name,
                            "Rollback for a lost client failed: the transaction stands half undone");
        io_cisam({.op = io_op::close_all});
        std::error_code none;  // a client that is lost has not removed its own
        if (server_state.has_temporary_files) std::filesystem::remove_all(private_tmp_dir(), none);
        end_utab();
    }
    close_socket();
    if (server_state.client >= 0) close(server_state.client);
    std::fflush(nullptr);
    std::exit(status);
}

// --- the bytes of a connection

void wait_for_sockets(std::span<pollfd> sockets, std::time_t seconds) {
    sigset_t open_signals;
    sigpending(&open_signals);
    if (sigismember(&open_signals, SIGTERM))
        must_end = 1;  // no signal comes through while the client is ready
    sigprocmask(SIG_BLOCK, nullptr, &open_signals);
    sigdelset(&open_signals, SIGTERM);
    const timespec limit{seconds, 0};
    const int result =
        must_end ? -1 : ppoll(sockets.data(), sockets.size(), seconds > 0 ? &limit : nullptr, &open_signals);
    if (must_end) tidy_up(SIGTERM);
    if (result != 0) return;
    server_message("server timed out");
    tidy_up(-1);
}

static void wait_for_client(short event, std::time_t seconds) {
    pollfd ready{server_state.client, event, 0};
    wait_for_sockets({&ready, 1}, seconds);
}

// What has arrived and was not asked for yet. Most requests arrive in one piece.
static std::array<std::uint8_t, 0x10000> arrived_bytes;
static byte_span arrived;
// Of a multiplexed session: the head of the frame that came last, which its replies repeat.
static std::array<std::uint8_t, isam_mux_frame::head_size> frame_head;

net_bytes take_unread() {
    const byte_span unread = std::exchange(arrived, {});
    return {unread.begin(), unread.end()};
}

// False when the connection is gone.
static bool receive_more() {
    for (;;) {
        wait_for_client(POLLIN, 0);
        const ssize_t count =
            recv(server_state.client, arrived_bytes.data(), arrived_bytes.size(), MSG_DONTWAIT);
        if (count < 0 && (errno == EAGAIN || errno == EINTR)) continue;
        if (count <= 0) return false;
        arrived = byte_span(arrived_bytes).first(static_cast<std::size_t>(count));
        if (server_state.is_multiplexed) {  // one whole frame
            std::copy_n(arrived.begin(), frame_head.size(), frame_head.begin());
            arrived = arrived.subspan(frame_head.size());
        }
        return true;
    }
}

void read_net(byte_span to) {
    const std::size_t wanted = to.size();
    while (!to.empty()) {
        if (arrived.empty() && !receive_more()) {
            if (to.size() < wanted) server_message("server read error %d", errno);
            tidy_up(-1);
        }
        if (server_state.is_multiplexed && arrived.size() < to.size()) {
            server_message("server read error %d", EMSGSIZE);
            tidy_up(-1);
        }
        const std::size_t count = std::min(to.size(), arrived.size());
        std::copy_n(arrived.begin(), count, to.begin());
        arrived = arrived.subspan(count);
        to = to.subspan(count);
    }
}

int read_word() {
    std::array<std::uint8_t, 2> word;
    read_net(word);
    return static_cast<std::int16_t>(get_be16(word.data()));
}

static void send_to_client(const_bytes bytes) {
    const std::time_t deadline = std::time(nullptr) + write_seconds;
    while (!bytes.empty()) {
        const ssize_t sent =
            send(server_state.client, bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
        if (sent > 0)
            bytes = bytes.subspan(static_cast<std::size_t>(sent));
        else if (errno == EAGAIN || errno == EINTR)
            wait_for_client(POLLOUT, std::max<std::time_t>(deadline - std::time(nullptr), 1));
        else {
            server_message("server write error %d", errno);
            tidy_up(-1);
        }
    }
}

// A multiplexed session sends as many frames as the bytes need, one at least.
void server_write_net(const_bytes bytes) {
    if (!server_state.is_multiplexed) return send_to_client(bytes);
    do {
        const std::size_t count = std::min(bytes.size(), isam_mux_frame::longest - frame_head.size());
        net_bytes frame(frame_head.begin(), frame_head.end());
        net_put(frame, bytes.first(count));
        put(frame.data(), isam_mux_frame::size, static_cast<unsigned>(frame.size()));
        send_to_client(frame);
        bytes = bytes.subspan(count);
    } while (!bytes.empty());
}

void send_word(int value) {
    net_bytes word;
    net_put_word(word, value);
    server_write_net(word);
}

// --- connections

static void trap_sig(int) {
    must_end = 1;
}

void serve_connection(int client) {
    server_state.client = client;
    notice_loss_while_sending(client);
    sigset_t blocked;
    sigemptyset(&blocked);
    sigaddset(&blocked, SIGTERM);
    sigprocmask(SIG_BLOCK, &blocked, nullptr);
    di_install_handler(SIGTERM, trap_sig);
    di_install_handler(SIGXCPU, trap_sig, SA_RESTART);  // comes in the middle of a request
    close_socket();
    start_login_time();
    const int first = read_word();
    if (first == net_multiplexed) mux_server();
    if (first != net_default_server && first != net_named_server) {
        server_message("bad magic no. from client (%x)", static_cast<unsigned>(first) & 0xFFFF);
        tidy_up(-1);
    }
    validate_user();
    serve_requests();
}

// A connection for which there is no process is dropped.
static void start_session(int client) {
    if (fork_for_client([](int error) { server_message("can't fork (err=%d)", error); }) == 0)
        serve_connection(client);
}

[[noreturn]] static void accept_clients() {
    const daemon_port port{.number = net_port,
                           .service = net_service,
                           .most_failures = 31,
                           .on_start = [] { write_pid_file(server_state.name, pid_file); },
                           .tell = [](const std::string& text) { server_message("%s", text.c_str()); }};
    for (int client; (client = next_client(port)) >= 0; close(client)) start_session(client);
    server_message("aborting");
    std::exit(-1);
}

// --- the start

// The daemon has nothing open but its listening socket, so its handler can end everything at once: itself
// and, through their own SIGTERM, the connection processes.
static void end_daemon(int) {
    remove_pid_file();
    signal(SIGTERM, SIG_IGN);
    kill(0, SIGTERM);
    _exit(SIGTERM);
}

static void detach() {
    const detached now = fork_daemon();
    if (now == detached::no_fork) {
        server_message("can't fork (errno=%d)", errno);
        std::exit(-1);
    }
    if (now != detached::daemon) std::exit(now == detached::daemon_runs ? 0 : -1);
    di_install_handler(SIGTERM, end_daemon);
    for (const int number : {SIGHUP, SIGINT, SIGUSR1, SIGUSR2, SIGABRT, SIGCHLD})
        di_install_handler(number, SIG_IGN);
}

static void use_data_directory(const char* directory) {
    if (chdir(directory) != 0) {
        server_message("can't chdir to '%s'", directory);
        std::exit(-1);
    }
    server_state.data_directory = current_directory();
}

int run_file_server(int count, char** arguments) {
    server_state.name = arguments[0];
    get_talven();
    pid_file = talvenlib + "zorserver.pid";
    if (count > 2) {
        std::fprintf(stderr, "Usage: %s [data-directory]\r\n       %s -s\r\n", arguments[0], arguments[0]);
        return -1;
    }
    const std::string_view argument = count == 2 ? arguments[1] : "";
    if (argument == "-s" || argument == "-S") stop_daemon(server_state.name, pid_file);
    if (count == 2) use_data_directory(arguments[1]);
    if (getuid() != 0) {
        server_message("must run as super-user");
        return -1;
    }
    detach();
    _batched = 1;
    use_network = 0;  // a server passes nothing on to another one
    io_int_list = server_drivers;
    io_refuses_devices = true;
    db_install_hooks();
    hooks.message = [](const std::string& text) { server_message("%s", text.c_str()); };
    zor_ctrl();
    hooks.tidy_up = end_server_process;
    accept_clients();
}
