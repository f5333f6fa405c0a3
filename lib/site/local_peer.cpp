#include "lib/site/local_peer.h"

#include <ifaddrs.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <pwd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <fstream>
#include <optional>
#include <sstream>
#include <string>

#include "lib/descriptor.h"
#include "lib/open_to_others.h"
#include "lib/text.h"

// An address of the older kind as the newer one has it.
constexpr char before_old_address[] = "0000000000000000FFFF0000";

// As the system's tables of connections show it.
static std::string table_end(const sockaddr_storage& end) {
    if (end.ss_family == AF_INET) {
        const auto& old = reinterpret_cast<const sockaddr_in&>(end);
        return before_old_address +
               text_format("%08X:%04X", old.sin_addr.s_addr, unsigned{ntohs(old.sin_port)});
    }
    const auto& ip6 = reinterpret_cast<const sockaddr_in6&>(end);
    const auto* const word = ip6.sin6_addr.s6_addr32;
    return text_format("%08X%08X%08X%08X:%04X", word[0], word[1], word[2], word[3],
                       unsigned{ntohs(ip6.sin6_port)});
}

namespace {

struct table_ends {
    std::string own, peer;
    sockaddr_storage peer_address;
};

}  // namespace

static bool has_ip_address(const sockaddr* end) {
    return end && (end->sa_family == AF_INET || end->sa_family == AF_INET6);
}

static std::optional<table_ends> ends_of(int socket) {
    sockaddr_storage own{}, peer{};
    socklen_t own_size = sizeof own, peer_size = sizeof peer;
    if (getsockname(socket, reinterpret_cast<sockaddr*>(&own), &own_size) != 0 ||
        getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &peer_size) != 0 ||
        !has_ip_address(reinterpret_cast<sockaddr*>(&own)) ||
        !has_ip_address(reinterpret_cast<sockaddr*>(&peer)))
        return std::nullopt;
    return table_ends{table_end(own), table_end(peer), peer};
}

// The system's own name often has an address like 127.0.1.1, which no interface shows.
static bool is_loopback(const sockaddr_storage& end) {
    const auto& ip6 = reinterpret_cast<const sockaddr_in6&>(end);
    return end.ss_family == AF_INET
               ? ntohl(reinterpret_cast<const sockaddr_in&>(end).sin_addr.s_addr) >> 24 == 127
               : IN6_IS_ADDR_V4MAPPED(&ip6.sin6_addr) && ip6.sin6_addr.s6_addr[12] == 127;
}

// Also when that can't be told.
static bool is_on_this_host(const sockaddr_storage& end) {
    const auto address = [](const sockaddr_storage& one) {
        return table_end(one).substr(0, table_end(one).find(':'));
    };
    ifaddrs* first = nullptr;
    if (is_loopback(end) || getifaddrs(&first) != 0) return true;
    bool is_own = false;
    for (const ifaddrs* one = first; one && !is_own; one = one->ifa_next) {
        if (!has_ip_address(one->ifa_addr)) continue;
        sockaddr_storage own{};
        const bool is_old = one->ifa_addr->sa_family == AF_INET;
        std::memcpy(&own, one->ifa_addr, is_old ? sizeof(sockaddr_in) : sizeof(sockaddr_in6));
        is_own = address(own) == address(end);
    }
    freeifaddrs(first);
    return is_own;
}

// The client may have left while the table was read, and somebody else have got his port.
static bool is_still_connected(int socket) {
    tcp_info info{};
    socklen_t size = sizeof info;
    return getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 && info.tcpi_state == TCP_ESTABLISHED;
}

namespace {

struct table_line {
    std::string own, peer, state;
    uid_t owner = 0;
    ino_t inode = 0;
};

}  // namespace

template <typename Match>
static std::optional<table_line> find_socket(Match is_wanted) {
    for (const char* name : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        std::ifstream table(name);
        for (std::string line; std::getline(table, line);) {
            std::istringstream words(line);
            std::string number, queues, timer, retries, timeout;
            table_line found;
            words >> number >> found.own >> found.peer >> found.state >> queues >> timer >> retries >>
                found.owner >> timeout >> found.inode;
            if (found.own.size() < sizeof before_old_address) {
                found.own.insert(0, before_old_address);
                found.peer.insert(0, before_old_address);
            }
            if (words && is_wanted(found)) return found;
        }
    }
    return std::nullopt;
}

static bool listens(const table_line& socket, std::uint16_t port) {
    constexpr char listening[] = "0A";
    return socket.state == listening && socket.own.ends_with(text_format(":%04X", unsigned{port}));
}

std::optional<uid_t> user_who_listens(std::uint16_t port) {
    const auto found = find_socket([&](const table_line& line) { return listens(line, port); });
    return found ? std::optional(found->owner) : std::nullopt;
}

// The tables lack a port that somebody has taken without listening there.
static std::optional<uid_t> user_who_took(std::uint16_t port, int family) {
    constexpr unsigned taken_only = 1u << 13;
    struct {
        nlmsghdr head{};
        inet_diag_req_v2 wanted{};
    } question;
    question.head = {sizeof question, SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST | NLM_F_DUMP, 0, 0};
    question.wanted.sdiag_family = static_cast<std::uint8_t>(family);
    question.wanted.sdiag_protocol = IPPROTO_TCP;
    question.wanted.idiag_states = taken_only;
    question.wanted.id.idiag_sport = htons(port);
    struct {
        nlmsghdr head{};
        inet_diag_msg found{};
        std::array<char, 4096> rest{};
    } answer;
    const file_descriptor system(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
    const bool is_told = system && send(system.get(), &question, sizeof question, 0) > 0 &&
                         recv(system.get(), &answer, sizeof answer, 0) > 0 &&
                         answer.head.nlmsg_type == SOCK_DIAG_BY_FAMILY &&
                         answer.found.id.idiag_sport == htons(port);
    return is_told ? std::optional<uid_t>(answer.found.idiag_uid) : std::nullopt;
}

std::optional<uid_t> user_who_has(std::uint16_t port) {
    std::optional<uid_t> user = user_who_listens(port);
    for (const int family : {AF_INET, AF_INET6})
        if (!user) user = user_who_took(port, family);
    return user;
}

// A table has the other end only when that is on this host. A socket without a process is shown as root's.
local_peer find_local_peer(int socket) {
    constexpr char established[] = "01";
    constexpr auto nobody = static_cast<uid_t>(-1);
    ucred process;
    socklen_t size = sizeof process;
    const std::optional<table_ends> ends = ends_of(socket);
    if (!ends && getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &process, &size) == 0 && process.uid != nobody)
        return {true, true, process.uid};  // a socket with a name in a folder
    if (!ends) return {};
    const auto found =
        find_socket([&](const table_line& line) { return line.own == ends->peer && line.peer == ends->own; });
    if (!found) return {};
    return {true, found->state == established && found->inode != 0 && is_still_connected(socket),
            found->owner};
}

bool local_peer::may_serve(uid_t user) const {
    return may_speak_for(user) || (connected && owner < first_person);
}

static bool is_believed(const local_peer& server, const std::string& user) {
    if (server.may_serve(geteuid())) return true;
    const passwd* const named = user.empty() ? nullptr : getpwnam(user.c_str());
    return named && named->pw_uid == server.owner;
}

static bool is_this_host(const std::string& name) {
    addrinfo* found = nullptr;
    if (getaddrinfo(name.c_str(), nullptr, nullptr, &found) != 0) return false;
    bool is_this = false;
    for (const addrinfo* one = found; one && !is_this; one = one->ai_next) {
        sockaddr_storage address{};
        std::memcpy(&address, one->ai_addr, one->ai_addrlen);
        is_this = is_on_this_host(address);
    }
    freeaddrinfo(found);
    return is_this;
}

bool only_strangers_listen(const std::string& host, std::uint16_t port, const std::string& user) {
    return user_who_listens(port) && is_this_host(host) && !find_socket([&](const table_line& line) {
               return listens(line, port) && is_believed({true, true, line.owner}, user);
           });
}

bool is_rightful_server(int socket, const std::string& user) {
    const local_peer peer = find_local_peer(socket);
    if (!peer.found) {
        // One of this host that sends and vanishes has left the tables, too.
        const std::optional<table_ends> ends = ends_of(socket);
        return ends && !is_on_this_host(ends->peer_address);
    }
    return peer.connected && is_believed(peer, user);
}

bool is_rightful_server(int socket, const std::string& user, const volatile std::sig_atomic_t& stopped) {
    pollfd first_bytes{socket, POLLIN, 0};
    while (poll(&first_bytes, 1, 1000) <= 0)
        if (stopped) return false;
    char byte;
    // One that has hung up can't ask for anything.
    return recv(socket, &byte, 1, MSG_PEEK) <= 0 || is_rightful_server(socket, user);
}
