#include "dbaccess/remote/local_peer.h"

#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <string>

#include "dbaccess/remote/accounts.h"
#include "dbaccess/remote/sockets.h"
#include "lib/text.h"

// The system's tables of connections. A program that also speaks IPv6 has its ends in the second.
static constexpr struct {
    const char *file, *before_address;
} tables[] = {{"/proc/net/tcp", ""}, {"/proc/net/tcp6", "0000000000000000FFFF0000"}};

static std::string table_end(const sockaddr_in& end) {
    return text_format("%08X:%04X", end.sin_addr.s_addr, unsigned{ntohs(end.sin_port)});
}

// The client may have left while the table was read, and somebody else have got his port.
static bool is_still_connected(int socket) {
    tcp_info info{};
    socklen_t size = sizeof info;
    return getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 && info.tcpi_state == TCP_ESTABLISHED;
}

// A table has the other end only when that is on this host. A socket without a process is shown as root's.
local_peer find_local_peer(int socket) {
    constexpr char established[] = "01";
    socket_ends ends;
    if (!get_socket_ends(socket, ends)) return {};
    for (const auto& [file, before_address] : tables) {
        std::ifstream table(file);
        const std::string theirs = before_address + table_end(ends.peer);
        const std::string ours = before_address + table_end(ends.own);
        for (std::string line; std::getline(table, line);) {
            std::istringstream words(line);
            std::string number, from, to, state, queues, timer, retries, timeout;
            uid_t owner = 0;
            ino_t inode = 0;
            words >> number >> from >> to >> state >> queues >> timer >> retries >> owner >> timeout >> inode;
            if (words && from == theirs && to == ours)
                return {true, state == established && inode != 0 && is_still_connected(socket), owner};
        }
    }
    return {};
}

bool local_peer::may_serve(uid_t user) const {
    constexpr uid_t first_person = 1000;
    return may_speak_for(user) || (connected && owner < first_person);
}

bool is_rightful_server(int socket, const std::string& user) {
    socket_ends ends;
    if (!get_socket_ends(socket, ends)) return false;
    const local_peer peer = find_local_peer(socket);
    // One that sends and vanishes has left the tables: on this host both ends have the same address.
    if (!peer.found) return ends.own.sin_addr.s_addr != ends.peer.sin_addr.s_addr;
    if (!peer.connected) return false;
    if (peer.may_serve(geteuid())) return true;
    const std::optional<account> named = user.empty() ? std::nullopt : find_account(user);
    return named && named->user == peer.owner;
}

bool is_rightful_server(int socket, const std::string& user, const volatile std::sig_atomic_t& stopped) {
    pollfd first_bytes{socket, POLLIN, 0};
    while (poll(&first_bytes, 1, 1000) <= 0)
        if (stopped) return false;
    char byte;
    // One that has hung up can't ask for anything.
    return recv(socket, &byte, 1, MSG_PEEK) <= 0 || is_rightful_server(socket, user);
}
