/*
 * Moves whole messages over a socket without blocking in the calls that send or receive.
 * `ship_read` and `ship_write` hand `transfer` a step that takes whatever goes through at once,
 * and `transfer` repeats it, polling in between, until all bytes are through, an error comes or
 * the time is up.
 */
#include "dbutil/roll/log_shipping.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <vector>

#include "display/process/notifications.h"

// Moves `count` bytes by calls of `move`, which is told how many are through.
template <typename Move>
static int transfer(pollfd ready, std::size_t count, Move move, const std::function<void()>& while_waiting,
                    int seconds) {
    constexpr int slice = 250;  // milliseconds
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    for (std::size_t done = 0; done < count;) {
        const ssize_t moved = move(done);
        if (moved > 0) {
            done += static_cast<std::size_t>(moved);
            continue;
        }
        if (moved < 0 && errno != EAGAIN && errno != EINTR) return errno;
        // 0 means that the peer has closed. The deadline is set once for the whole transfer, but
        // looked at only when nothing moved.
        if (moved == 0 || std::chrono::steady_clock::now() >= deadline) return ETIMEDOUT;
        if (poll(&ready, 1, slice) == 0 && while_waiting) while_waiting();
        serve_signals();
    }
    return 0;
}

int ship_read(int socket, byte_span to, const std::function<void()>& while_waiting, int seconds) {
    const auto move = [&](std::size_t done) {
        return recv(socket, &to[done], to.size() - done, MSG_DONTWAIT);
    };
    return transfer({socket, POLLIN, 0}, to.size(), move, while_waiting, seconds);
}

int ship_write(int socket, int word, const_bytes behind) {
    std::vector<std::uint8_t> bytes(2 + behind.size());
    // A negative word goes out in two's complement: -2 becomes 0xFFFE.
    put_be16(bytes.data(), static_cast<std::uint16_t>(word));
    std::ranges::copy(behind, bytes.begin() + 2);
    const auto move = [&](std::size_t done) {
        // MSG_NOSIGNAL makes a closed connection an EPIPE here, where a SIGPIPE could end the
        // process.
        return send(socket, &bytes[done], bytes.size() - done, MSG_DONTWAIT | MSG_NOSIGNAL);
    };
    return transfer({socket, POLLOUT, 0}, bytes.size(), move, {}, ship_patience_seconds);
}
