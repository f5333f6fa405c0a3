#include "runtime/qob/protocol/line_connection.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <algorithm>
#include <cerrno>
#include <utility>

// With a time limit of its own the socket needs no poll before each call, and its calls are never restarted
// after a signal.
line_connection::line_connection(int connected, std::size_t longest_line, std::function<bool()> gives_up)
    : socket(connected), longest(longest_line), must_stop(std::move(gives_up)) {
    const timeval second{1, 0};
    for (const int limit : {SO_RCVTIMEO, SO_SNDTIMEO})
        setsockopt(connected, SOL_SOCKET, limit, &second, sizeof second);
}

static bool only_waited() {
    return errno == EAGAIN || errno == EINTR;
}

bool line_connection::receive() {
    while (!must_stop()) {
        const ssize_t count = recv(socket.get(), received.data(), received.size(), 0);
        if (count < 0 && only_waited()) continue;
        if (count <= 0) break;
        next = 0;
        end = static_cast<std::size_t>(count);
        return true;
    }
    return false;
}

constexpr char handshake = 0x16;  // the first byte of an encrypted connection

// "POST /path HTTP/1.1". No request has a path for its argument.
static bool is_from_browser(std::string_view line) {
    return line.substr(std::min(line.find(' '), line.size())).starts_with(" /");
}

bool line_connection::read(std::string& line) {
    line.clear();
    overflowed = false;
    while (next < end || receive()) {
        const char c = received[next++];
        if (c == handshake && line.empty() && !has_begun) return false;  // its line may never end
        if (c == '\n') return std::exchange(has_begun, true) || !is_from_browser(line);
        if (c == '\r') continue;
        if (line.size() == longest)
            overflowed = true;
        else
            line += static_cast<unsigned char>(c) < ' ' ? ' ' : c;
    }
    return false;
}

bool line_connection::write(std::string_view text) {
    while (!text.empty()) {
        const ssize_t count = send(socket.get(), text.data(), text.size(), MSG_NOSIGNAL);
        if (count >= 0)
            text.remove_prefix(static_cast<std::size_t>(count));
        else if (!only_waited() || must_stop())
            return false;
    }
    return true;
}

bool line_connection::peer_has_left() const {
    pollfd line{socket.get(), POLLRDHUP, 0};
    return poll(&line, 1, 0) > 0;
}
