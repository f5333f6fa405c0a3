/*
 * Carries requests and replies over one socket with two fixed buffers. `read_head` cuts the next
 * request from what `recv` has brought, `write_status` appends a reply, and `send_replies` empties
 * the replies, also before the process waits for input. A failed send or a signal sets a flag,
 * after which `read_head` returns none and `keep_in_touch` throws.
 */
#include "sqlengine/server/connection.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <utility>

int client_fd = -1;
volatile std::sig_atomic_t ending_signal = 0;

constexpr std::size_t head_size = odbc_msg_head::size;

// Holds the longest request that a head can announce.
static std::array<std::uint8_t, 64 * 1024> received;
static std::size_t read_from = 0, read_to = 0;

// Small enough for the client to start on the first rows while the next ones are read.
static std::array<std::uint8_t, 16 * 1024> replies;
static std::size_t replies_length = 0;
static bool send_failed = false;

static bool have_received(std::size_t count) {
    if (read_to - read_from >= count) return true;
    // Moving the rest to the front makes room for the longest request, 6 + 32767 bytes. The
    // replies must go out before `recv` blocks, or both sides could wait for each other.
    std::memmove(received.data(), received.data() + read_from, read_to - read_from);
    read_to -= std::exchange(read_from, 0);
    send_replies();
    while (read_to < count) {
        const ssize_t length = recv(client_fd, received.data() + read_to, received.size() - read_to, 0);
        if (length == 0 || (length < 0 && errno != EINTR)) return false;
        if (length > 0) read_to += static_cast<std::size_t>(length);
    }
    return true;
}

// One that has only stopped sending still waits for the answers to what it has sent.
static bool client_has_left() {
    pollfd socket{client_fd, POLLIN, 0};
    if (poll(&socket, 1, 0) <= 0) return false;
    if (socket.revents & (POLLHUP | POLLERR)) return true;
    char next = 0;
    // Requests read ahead are still to be answered, so the end of the stream counts only when
    // there are none. The peek takes nothing away.
    return read_from == read_to && recv(client_fd, &next, 1, MSG_PEEK | MSG_DONTWAIT) == 0;
}

std::optional<odbc_request> read_head() {
    if (ending_signal != 0 || send_failed || !have_received(head_size)) return std::nullopt;
    const auto length = static_cast<std::int16_t>(get(&received[read_from], odbc_msg_head::length));
    if (length < 0 || !have_received(head_size + length)) return std::nullopt;
    // Taken only now, since `have_received` may move the bytes.
    const std::uint8_t* const head = &received[read_from];
    read_from += head_size + length;
    // Such a request has been read whole and passed over, so the next head is still found where it
    // begins.
    const bool too_long = length > odbc_longest_request;
    return odbc_request{static_cast<std::int16_t>(get(head, odbc_msg_head::operation)),
                        static_cast<std::int16_t>(get(head, odbc_msg_head::statement)),
                        {reinterpret_cast<const char*>(head + head_size), too_long ? 0 : std::size_t(length)},
                        too_long};
}

void write_status(int status, int value, std::string_view data) {
    if (replies_length + head_size + data.size() > replies.size()) send_replies();
    std::uint8_t* const head = &replies[replies_length];
    put(head, odbc_msg_head::status, static_cast<unsigned>(status));
    put(head, odbc_msg_head::value, static_cast<unsigned>(value));
    put(head, odbc_msg_head::length, static_cast<unsigned>(data.size()));
    if (!data.empty()) std::memcpy(head + head_size, data.data(), data.size());
    replies_length += head_size + data.size();
}

void send_replies() {
    const std::size_t length = std::exchange(replies_length, 0);
    for (std::size_t sent = 0; sent < length && !send_failed;) {
        // After a signal, a full socket must not hold up the end; it then counts as a failed send.
        const int flags = MSG_NOSIGNAL | (ending_signal != 0 ? MSG_DONTWAIT : 0);
        const ssize_t more = send(client_fd, &replies[sent], length - sent, flags);
        if (more > 0)
            sent += static_cast<std::size_t>(more);
        else if (errno != EINTR)
            send_failed = true;
    }
}

void keep_in_touch() {
    // The caller is in the middle of other work, whose error number must survive these calls.
    const int error = errno;
    send_replies();
    if (ending_signal != 0 || send_failed || client_has_left()) throw connection_lost{};
    errno = error;
}

void end_connection_soon(int signal) {
    const int error = errno;
    ending_signal = signal;
    shutdown(client_fd, SHUT_RD);  // also ends a read that is just about to begin
    errno = error;
}

void close_connection() {
    using namespace std::chrono;
    if (client_fd < 0) return;
    send_replies();
    // Closing with unread input can make TCP reset the connection and cost the client its last
    // reply, so input is read and dropped until the client hangs up. The deadline is fixed once,
    // so a client that keeps sending can't extend it.
    const auto deadline = steady_clock::now() + seconds(10);
    for (pollfd socket{client_fd, POLLIN, 0}; ending_signal == 0;) {
        const auto left = ceil<milliseconds>(deadline - steady_clock::now()).count();
        if (left <= 0) break;
        const bool readable = poll(&socket, 1, static_cast<int>(left)) > 0;
        if (readable && recv(client_fd, received.data(), received.size(), MSG_DONTWAIT) <= 0) break;
    }
    close(std::exchange(client_fd, -1));
}
