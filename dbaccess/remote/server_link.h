// Connections to file servers: which of the data lies on another host, and how calls get there.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "dbaccess/drivers/drivers.h"
#include "lib/scoped_value.h"

inline constexpr int server_slots = 7;

// -1 until the first use decides; 0: files are local unless their name begins with a host; 1: all are on
// the default server.
extern std::int16_t use_network;
extern std::int16_t server_is_rdbms;
extern std::string host_name;  // the default server

// Connects to HOST or HOST:DIRECTORY, or without a text to what ZORSERVER names. The slot, or -1.
int conn_server(std::string_view server = {});
// The path in a name of the form HOST:PATH, whose server is then connected; none for any other name.
std::optional<std::string> net_file_name(std::string_view name, int& slot);

// The slot of the server that a mode names.
constexpr int net_slot_of(io_mode mode) {
    return mode & mode_server ? static_cast<int>((mode & mode_server) >> mode_server_shift) - 1 : 0;
}
// Whether the file was open on a connection that is gone.
bool is_lost_file(io_mode mode, int handle);
// Lets the next use of a lost connection make a new one; false when none was lost.
bool renew_connections();

// While this is set, a lost connection doesn't end the program: it throws, and iserrno says why.
struct server_lost {};
extern bool net_tells_loss;
// For ends of things that end with the connection, too.
template <typename Work>
void despite_loss(Work work) {
    const scoped_value<bool> tells_loss(net_tells_loss, true);
    try {
        work();
    } catch (const server_lost&) {
    }
}

// Sends a call to the server that its mode names. `letter` is the driver's file type.
int io_net(char letter, const io_call& call);
// True when a call belongs to a server: drivers then hand it to io_net. The first use of a file decides
// whether there is a default server.
inline bool io_is_remote(const io_call& call) {
    if (call.mode & mode_local) return false;
    if (call.mode & mode_server) return true;
    if (use_network < 0 && call.op != io_op::close_all) conn_server();
    return use_network > 0;
}

// Transactions on all servers to which the program is connected. The default one is connected by the
// beginning.
int io_net_begin();
int io_net_rollback();

// What has become of the servers' parts of a transaction.
struct net_commit {
    int error = 0;              // of the last failure. All others roll back, too, unless `any`
    bool any = false;           // a server has committed
    std::string doubtful = {};  // those of which nobody knows, or which alone have not
};
// `parts` has a bit for the slot of each server on which something was changed. The others just end their
// transactions, with or without success.
net_commit io_net_commit(unsigned parts, bool part_here);
