// The process that holds a multiplexed connection. Each session is a process of its own at the other end of a
// socket pair that carries whole frames; this one only passes them on.
//
// 1. It never waits for one session: replies are passed on while a frame waits for room or for its rest.
// 2. A frame without a body is a session's word that its user is in. Until the first one comes, the
//    connection has only the time of a log-in.
// 3. Sessions end, and roll back, when their socket pair does.
#include "dbutil/server/multiplexer.h"

#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <csignal>
#include <map>
#include <utility>
#include <vector>

#include "dbaccess/remote/daemons.h"
#include "dbutil/server/file_server.h"
#include "lib/descriptor.h"
#include "lib/program_hooks.h"
#include "lib/text.h"

namespace {

class multiplexer {
  public:
    [[noreturn]] void run();

  private:
    std::map<std::uint32_t, file_descriptor> sessions;  // by process id
    net_bytes unsent = take_unread();                   // from the client, beginning with a frame
    int full_session = -1;                              // the socket that has no room for that frame
    bool closing = false;

    [[noreturn]] void become_session(file_descriptor socket);
    std::uint32_t start_session();
    bool pass_request(byte_span frame);
    void pass_requests();
    void read_client();
    void wait_and_pass_replies();
};

}  // namespace

void multiplexer::become_session(file_descriptor socket) {
    sessions.clear();
    server_state.is_multiplexed = true;
    server_state.shared_connection = std::exchange(server_state.client, socket.get());
    start_login_time();
    const bool is_expected = read_word() == net_multiplexed;
    send_word(is_expected ? 0 : EINVAL);
    if (!is_expected) tidy_up(-1);
    validate_user();
    server_write_net({});
    serve_requests();
}

// The new session's number; 0, which none has, after a failure.
std::uint32_t multiplexer::start_session() {
    int ends[2] = {-1, -1};
    const bool is_paired = socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) == 0;
    file_descriptor mine(ends[0]), theirs(ends[1]);
    const pid_t child = is_paired ? fork() : -1;
    constexpr std::size_t most_newcomers = 10;  // as a hundred connections may do the same
    if (child >= 0) hurry_newcomers(child, most_newcomers);
    if (child == 0) {
        mine.close();
        become_session(std::move(theirs));
    }
    if (child < 0) {
        server_message("fork error = %d", errno);
        return 0;
    }
    sessions[static_cast<std::uint32_t>(child)] = std::move(mine);
    return static_cast<std::uint32_t>(child);
}

// False when the frame has to wait. One for a session that is not there is dropped.
bool multiplexer::pass_request(byte_span frame) {
    if (get(frame.data(), isam_mux_frame::session) == 0)
        put(frame.data(), isam_mux_frame::session, start_session());
    const auto session = sessions.find(get(frame.data(), isam_mux_frame::session));
    if (session == sessions.end()) return true;
    const int socket = session->second.get();
    if (send(socket, frame.data(), frame.size(), MSG_NOSIGNAL | MSG_DONTWAIT) >= 0 || errno != EAGAIN)
        return true;
    full_session = socket;
    return false;
}

void multiplexer::pass_requests() {
    full_session = -1;
    byte_span rest = unsent;
    while (!closing && rest.size() >= width_of(isam_mux_frame::size)) {
        const int size = Get_S(rest.data());
        if (size == isam_mux_frame::goodbye) {
            closing = true;
            for (const auto& [number, socket] : sessions) shutdown(socket.get(), SHUT_WR);
            break;
        }
        const auto length = static_cast<std::size_t>(size);
        if (length <= isam_mux_frame::head_size || length > isam_mux_frame::longest) {
            server_message("invalid server msg (sz=%d)", size);
            server_message("server mux %d aborting", getpid());
            tidy_up(-1);
        }
        if (rest.size() < length || !pass_request(rest.first(length))) break;
        rest = rest.subspan(length);
    }
    unsent.erase(unsent.begin(), unsent.end() - static_cast<std::ptrdiff_t>(rest.size()));
}

void multiplexer::read_client() {
    std::array<std::uint8_t, 4 * isam_mux_frame::longest> bytes;
    const ssize_t count = recv(server_state.client, bytes.data(), bytes.size(), MSG_DONTWAIT);
    if (count > 0)
        unsent.insert(unsent.end(), bytes.begin(), bytes.begin() + count);
    else if (count == 0 || (errno != EAGAIN && errno != EINTR))
        tidy_up(-1);
}

// False when the session has ended.
static bool pass_reply(int socket) {
    std::array<std::uint8_t, isam_mux_frame::longest> frame;
    const ssize_t count = recv(socket, frame.data(), frame.size(), MSG_DONTWAIT);
    // A session that leaves frames unread is reported as reset, before its last replies.
    if (count <= 0) return count < 0 && (errno == EAGAIN || errno == EINTR || errno == ECONNRESET);
    const auto size = static_cast<std::size_t>(count);
    if (size < isam_mux_frame::head_size || size != get(frame.data(), isam_mux_frame::size))
        server_message("invalid message");
    else if (size == isam_mux_frame::head_size)
        end_login_time();
    else
        server_write_net(const_bytes(frame).first(size));
    return true;
}

void multiplexer::wait_and_pass_replies() {
    const bool reads_client = !closing && full_session < 0;
    std::vector<pollfd> sockets{{reads_client ? server_state.client : -1, POLLIN, 0}};
    for (const auto& [number, socket] : sessions)
        sockets.push_back(
            {socket.get(), static_cast<short>(POLLIN | (socket.get() == full_session ? POLLOUT : 0)), 0});
    wait_for_sockets(sockets, 0);
    auto session = sessions.begin();
    for (const pollfd& socket : std::span(sockets).subspan(1)) {
        const bool has_ended = (socket.revents & ~POLLOUT) != 0 && !pass_reply(socket.fd);
        session = has_ended ? sessions.erase(session) : std::next(session);
    }
    if (sockets[0].revents != 0) read_client();
}

// A client that has said goodbye sees the end of the connection when all its sessions have rolled back.
void multiplexer::run() {
    for (pass_requests(); !closing || !sessions.empty(); pass_requests()) wait_and_pass_replies();
    tidy_up(SIGTERM);
}

void mux_server() {
    multiplexer().run();
}
