#include "dbaccess/remote/sockets.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <memory>
#include <optional>
#include <utility>

#include "lib/site/local_peer.h"
#include "lib/site/paths.h"
#include "lib/site/processes.h"
#include "lib/text.h"

constexpr int connect_attempts = 21;
constexpr int waiting_clients = 100;

static listening_port listening;

static std::uint16_t service_port(std::uint16_t port, const char* service) {
    const servent* known = service ? getservbyname(service, "tcp") : nullptr;
    return known ? static_cast<std::uint16_t>(known->s_port) : htons(port);
}

namespace {

struct address_list {
    void operator()(addrinfo* list) const { freeaddrinfo(list); }
};

}  // namespace

static std::unique_ptr<addrinfo, address_list> resolve(const std::string& host, int flags) {
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;
    wanted.ai_flags = flags;
    addrinfo* found = nullptr;
    if (getaddrinfo(host.c_str(), nullptr, &wanted, &found) != 0) found = nullptr;
    return std::unique_ptr<addrinfo, address_list>(found);
}

// A machine that loses its power or its line says no farewell. Its other end asks after it and gives up after
// four minutes in all: whoever waits for its locks can wait that long, and a short break of the line does no
// harm.
constexpr int quiet_seconds = 60, seconds_between_probes = 30, probes = 6;

static void set_up(int socket) {
    const int on = 1;
    setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &quiet_seconds, sizeof quiet_seconds);
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPINTVL, &seconds_between_probes, sizeof seconds_between_probes);
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPCNT, &probes, sizeof probes);
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

void notice_loss_while_sending(int socket) {
    const unsigned milliseconds = 1000 * (quiet_seconds + seconds_between_probes * probes);
    setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &milliseconds, sizeof milliseconds);
}

static int connect_once(const sockaddr_in& address) {
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (fd < 0) return fd;
    // By itself the system would ask for two minutes.
    constexpr int repeated_requests = 3;
    setsockopt(fd, IPPROTO_TCP, TCP_SYNCNT, &repeated_requests, sizeof repeated_requests);
    if (connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return fd;
    const int error = errno;
    close(fd);
    errno = error;
    return -1;
}

int open_server(const std::string& host, std::uint16_t port, const char* service,
                const volatile std::sig_atomic_t* gives_up) {
    const auto found = resolve(host, 0);
    if (!found) return unknown_host;
    sockaddr_in address = *reinterpret_cast<const sockaddr_in*>(found->ai_addr);
    address.sin_port = service_port(port, service);
    // A server that is just being started is worth some patience.
    for (int left = connect_attempts; left-- > 0 && !(gives_up && *gives_up);) {
        if (left < connect_attempts - 1 && (left & 4) == 0) sleep(1);
        const int fd = connect_once(address);
        // A machine that is off, or somebody who listens there and takes no call.
        if (fd < 0 && errno == ETIMEDOUT) break;
        if (fd < 0) continue;
        set_up(fd);
        return fd;
    }
    return -1;
}

// Who asks for this machine by its name may be sent to the newer kind of address first. No client is served
// there, and so that nobody else does it either, the port is taken, too: then the client is refused, and goes
// on to the older one.
static file_descriptor bar_newer_addresses(in_port_t port) {
    file_descriptor barred(socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int on = 1;
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    address.sin6_port = port;
    if (barred && (setsockopt(barred.get(), IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on) != 0 ||
                   bind(barred.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0))
        barred.close();
    return barred;
}

// Root, or this user himself, may answer there for his clients. Whoever else has the port may begin to listen
// later.
static bool is_operators(in_port_t port) {
    const std::optional<uid_t> holder = user_who_listens(ntohs(port));
    return holder && (*holder == 0 || *holder == geteuid());
}

static listening_port start_listening(in_port_t port) {
    file_descriptor barred = bar_newer_addresses(port);
    if (!barred && errno == EADDRINUSE && !is_operators(port)) {
        errno = EADDRINUSE;
        return {};
    }
    file_descriptor server(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int on = 1;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = port;
    if (server && setsockopt(server.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) == 0 &&
        bind(server.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
        listen(server.get(), waiting_clients) == 0)
        return {std::move(server), std::move(barred)};
    return {};
}

listening_port listen_for_service(std::uint16_t port) {
    return start_listening(htons(port));
}

constexpr int handed_over = 3;
constexpr char handed_over_to[] = "ZORHASPORT";  // the process that has the port there

bool hand_over(const listening_port& port) {
    const bool is_there = port.server.get() == handed_over
                              ? fcntl(handed_over, F_SETFD, 0) == 0
                              : dup2(port.server.get(), handed_over) == handed_over;
    return is_there && setenv(handed_over_to, std::to_string(getpid()).c_str(), 1) == 0;
}

static file_descriptor take_handed_over() {
    const bool is_meant = environment_text(handed_over_to) == std::to_string(getpid());
    unsetenv(handed_over_to);
    return file_descriptor(is_meant && fcntl(handed_over, F_SETFD, FD_CLOEXEC) == 0 ? handed_over : -1);
}

bool listen_for_clients(std::uint16_t port, const char* service) {
    if (!listening.server) listening.server = take_handed_over();
    if (!listening.server) listening = start_listening(service_port(port, service));
    return static_cast<bool>(listening.server);
}

std::string connection_error(int error, std::uint16_t port, const char* service) {
    const std::string text = text_format("server connection error (%d)", error);
    const std::uint16_t number = ntohs(service_port(port, service));
    if (error != EADDRINUSE) return text;
    const auto holder = user_who_has(number);
    return text + (holder ? text_format(": port %d is %s's", number, login_name(*holder).c_str())
                          : text_format(": somebody has port %d, and doesn't listen there", number));
}

int open_client(std::uint16_t port, const char* service) {
    if (!listen_for_clients(port, service)) return -1;
    int client;
    while ((client = accept4(listening.server.get(), nullptr, nullptr, SOCK_CLOEXEC)) < 0 && errno == EINTR) {
    }
    if (client < 0) return close_socket(-1);
    set_up(client);
    return client;
}

bool client_comes_soon() {
    constexpr int milliseconds = 1000;
    pollfd wanted{listening.server.get(), POLLIN, 0};
    return poll(&wanted, 1, milliseconds) > 0;
}

int close_socket(int value) {
    const int error = errno;
    listening = {};
    errno = error;
    return value;
}

int get_node_name(std::string& name) {
    std::array<char, HOST_NAME_MAX + 1> buffer{};
    if (gethostname(buffer.data(), buffer.size() - 1) != 0) return -1;
    name = buffer.data();
    rhost(name);
    return 0;
}

std::int64_t rhost(std::string& name) {
    const auto found = resolve(name, AI_CANONNAME);
    if (!found) return -1;
    if (found->ai_canonname) name = found->ai_canonname;
    return ntohl(reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr.s_addr);
}

bool get_socket_ends(int socket, socket_ends& ends) {
    socklen_t own = sizeof ends.own, peer = sizeof ends.peer;
    ends = {};
    return getsockname(socket, reinterpret_cast<sockaddr*>(&ends.own), &own) == 0 &&
           getpeername(socket, reinterpret_cast<sockaddr*>(&ends.peer), &peer) == 0 &&
           ends.own.sin_family == AF_INET && ends.peer.sin_family == AF_INET;
}
