/*
 * Moves shorts and strings over one connection to a mail daemon. Writing goes down to write_net
 * and reading to read_bytes; both close the socket on an error, and from then on both fail at
 * once, so a chain of calls can be tested at its end. connect comes first; log_on_to_daemon then
 * greets the daemon and logs on with daemon_session, the connection that later requests share, and
 * log_off_daemon ends it.
 */
#include "mail/store/delivery/daemon_client.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <limits>

#include "dbaccess/remote/sockets.h"
#include "lib/bytes.h"
#include "lib/site/local_peer.h"
#include "lib/site/user_registration.h"
#include "mail/store/message/message.h"
#include "mail/store/session.h"

using namespace std::chrono_literals;

daemon_connection daemon_session;

constexpr std::uint16_t daemon_port = 6969;
constexpr int largest_short = std::numeric_limits<std::int16_t>::max();

static void trace(const char* direction, std::string_view bytes) {
    if (!is_debugging()) return;
    debug_log("%s Buffer_size, sz = %zu\n", direction, bytes.size());
    for (const unsigned char byte : bytes) debug_log("%3d", byte);
    debug_log("\n");
    for (const char byte : bytes) debug_log("%c", byte);
    debug_log("\n");
}

static std::string short_bytes(int value) {
    // 300 goes out as 1 and 44. Bits above the lower sixteen are lost, so the callers bound the
    // value first.
    return {static_cast<char>(value >> 8), static_cast<char>(value)};
}

bool daemon_connection::connect(const std::string& host) {
    socket = file_descriptor(std::max(open_server(host, daemon_port, "zormail"), -1));
    // A new peer has proved nothing yet; read_bytes checks it with the first answer.
    is_trusted = false;
    return static_cast<bool>(socket);
}

bool daemon_connection::write_net(std::string_view bytes) {
    trace("Write", bytes);
    while (socket && !bytes.empty()) {
        // The kernel may take only a part, hence the loop. Without MSG_NOSIGNAL, writing to a
        // connection the daemon has closed would raise SIGPIPE, which by default ends the program.
        const ssize_t count = ::send(socket.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count < 0 && errno != EINTR) socket.close();
        if (count > 0) bytes.remove_prefix(static_cast<std::size_t>(count));
    }
    return static_cast<bool>(socket);
}

// A position that doesn't fit would name another message.
bool daemon_connection::write_short(int value) {
    return value <= std::numeric_limits<std::uint16_t>::max() && write_net(short_bytes(value));
}

bool daemon_connection::write_str(std::string_view text) {
    // A length is a signed short to its reader, as in read_short: 32768 would arrive as -32768.
    return text.size() <= largest_short && write_net(short_bytes(static_cast<int>(text.size())).append(text));
}

bool daemon_connection::write_line(std::string_view line) {
    constexpr std::size_t longest_piece = 4095;  // that the daemon takes
    // A line of 5000 bytes goes as strings of 4095 and 905. An empty line sends nothing, as a
    // string of length 0 would end the text of write_lines.
    for (std::size_t at = 0; at < line.size(); at += longest_piece)
        if (!write_str(line.substr(at, longest_piece))) return false;
    return true;
}

bool daemon_connection::write_lines(std::string_view text) {
    while (!text.empty())
        if (!write_line(take_line(text))) return false;
    return write_short(0);
}

std::optional<std::string> daemon_connection::read_bytes(std::size_t count) {
    // One deadline for all the bytes, so that a slow trickle can't stretch the wait.
    const auto deadline = std::chrono::steady_clock::now() + 60s;
    std::string bytes(count, '\0');
    for (std::size_t done = 0; socket && done < count;) {
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
        pollfd waiting{socket.get(), POLLIN, 0};
        // A negative timeout would make poll wait for ever, so a deadline that has passed counts
        // as 0.
        const int ready = poll(&waiting, 1, static_cast<int>(std::max(left, 0ms).count()));
        timed_out = ready == 0;
        // A timeout gives 0 like an end of file, and both close the socket. An interrupted call is
        // tried again with the time that is left.
        const ssize_t got = ready > 0 ? read(socket.get(), &bytes[done], count - done) : ready;
        if (got > 0)
            done += static_cast<std::size_t>(got);
        else if (got == 0 || errno != EINTR)
            socket.close();
    }
    // Done once for a connection, before the caller sees any bytes: a wrong server's answer is
    // dropped with the socket.
    if (socket && !is_trusted && !(is_trusted = is_rightful_server(socket.get()))) socket.close();
    if (!socket) return std::nullopt;
    trace("Read", bytes);
    return bytes;
}

int daemon_connection::read_short() {
    const std::optional<std::string> bytes = read_bytes(2);
    return bytes ? static_cast<std::int16_t>(get_be16(reinterpret_cast<const std::uint8_t*>(bytes->data())))
                 : -1;
}

bool daemon_connection::read_lines(std::string& text, int end_mark) {
    // With the end mark -1, a length of 0 is an empty string and reading goes on. Other negative
    // lengths end the loop too.
    for (int length; (length = read_short()) != end_mark && length >= 0;)
        text += read_bytes(static_cast<std::size_t>(length)).value_or("");
    // A failed read gives -1, which may equal the end mark, so only the socket tells a whole text
    // from a broken one.
    return static_cast<bool>(socket);
}

static void complain(const std::string& text) {
    if (use_curses)
        dialogue.box(text);
    else
        std::fprintf(stderr, "%s\n", text.c_str());
}

bool log_on_to_daemon(const std::string& program_name) {
    constexpr char not_connected[] = "Cannot connect to mail daemon over network ";
    mail_message("Connecting to %s %s daemon ...", nominated_host.c_str(), program_name.c_str());
    if (!daemon_session.connect(nominated_host)) {
        dialogue.box(not_connected);
        return false;
    }
    // The greeting's answer has to come before the log-on: reading it checks the server, and only
    // then does the user's name go out. The log-on itself waits for no answer.
    if (daemon_session.ask(session_connection, request_greeting) <= 0 ||
        !daemon_session.send(request_log_on, user_name)) {
        if (daemon_session.timed_out)
            complain("Cannot establish connection to " + nominated_host);
        else
            dialogue.message(not_connected);
        daemon_session.socket.close();
        return false;
    }
    daemon_session.is_logged_on = true;
    dialogue.box("WARNING: Network mail access is now restricted");
    dialogue.message("");
    return true;
}

void daemon_connection::end() {
    is_logged_on = false;
    if (!write_short(request_end)) complain("Cannot shutdown daemon over network");
    socket.close();
}

void log_off_daemon() {
    if (daemon_session.is_logged_on) daemon_session.end();
}
