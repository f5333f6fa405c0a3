// The connections to file servers, for the two files that share them: one makes and ends them, the other
// sends requests.
#pragma once

#include <array>
#include <string>

#include "dbaccess/remote/server_link.h"
#include "lib/bytes.h"

struct server_slot {
    enum { unused = -1, broken = -2 };
    int socket = unused;
    std::string name, host;  // as a program has named it, and its full name
    std::string directory;   // in which its session works, and the one after a loss
    int number = -1;         // of the connection: how many the slot had before
    int open_files = 0;      // of this connection

    bool connected() const { return socket >= 0; }
    // Handles say on which connection their file was opened. On a later one they would mean other files.
    int handle_of(int file) const { return (number & 0x7FFF) << 16 | file; }
    bool knows(int handle) const { return connected() && handle >> 16 == (number & 0x7FFF); }
};
extern std::array<server_slot, server_slots> net_slots;
bool has_hung_up(const server_slot& slot);
// A server that was lost while the program had nothing there, neither a file nor part of a transaction, is no
// loss: it is connected anew when it is needed.
void forget_if_lost(server_slot& slot);
extern int net_slot;         // of the request in progress
extern bool net_connecting;  // a log-in is under way

constexpr io_mode slot_mode(int slot) {
    return static_cast<io_mode>(slot + 1) << mode_server_shift;
}

// Move exactly these bytes over the current connection. A connection that fails, or on which nothing moves
// for minutes, ends the program, or does what `net_tells_loss` says.
void net_send(const_bytes bytes);
void net_recv(byte_span bytes);
// What a time-out reports of the request in progress: its operation, and 1 once a part of the reply is there.
extern int net_operation, net_reply_part;
void net_end_reply();  // nothing more may have come
// For replies that can't be right.
[[noreturn]] void net_broken_reply();
