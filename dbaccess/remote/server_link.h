// Connections to file servers: which of the data lies on another host, and how calls get there.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "dbaccess/drivers/drivers.h"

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

// Transactions everywhere but where the indexed-file driver begins and ends them: on the default server, or
// on this host when there is none.
int io_net_begin();
int io_net_commit();
int io_net_rollback();
