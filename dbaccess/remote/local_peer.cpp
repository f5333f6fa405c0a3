#include "dbaccess/remote/local_peer.h"

#include <netinet/tcp.h>
#include <sys/socket.h>

#include <fstream>
#include <sstream>
#include <string>

#include "dbaccess/remote/sockets.h"
#include "lib/text.h"

// An end of a connection as the system's table of connections writes it.
static std::string table_end(const sockaddr_in& end) {
    return text_format("%08X:%04X", end.sin_addr.s_addr, unsigned{ntohs(end.sin_port)});
}

// The client may have left while the table was read, and somebody else have got his port.
static bool is_still_connected(int socket) {
    tcp_info info{};
    socklen_t size = sizeof info;
    return getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 && info.tcpi_state == TCP_ESTABLISHED;
}

// The table has the client's end only when he is on this host. A socket without a process is shown as root's.
local_peer find_local_peer(int socket) {
    constexpr char established[] = "01";
    socket_ends ends;
    if (!get_socket_ends(socket, ends)) return {};
    std::ifstream table("/proc/net/tcp");
    const std::string client = table_end(ends.peer), server = table_end(ends.own);
    for (std::string line; std::getline(table, line);) {
        std::istringstream words(line);
        std::string number, from, to, state, queues, timer, retries, timeout;
        uid_t owner = 0;
        ino_t inode = 0;
        words >> number >> from >> to >> state >> queues >> timer >> retries >> owner >> timeout >> inode;
        if (words && from == client && to == server)
            return {true, state == established && inode != 0 && is_still_connected(socket), owner};
    }
    return {};
}
