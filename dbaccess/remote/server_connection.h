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
    std::string host;  // its full name
    // Files that were open when the connection broke still carry the slot and their handles. On another
    // connection those would mean other files, so the slot is never used again.
    bool lost = false;

    bool connected() const { return socket >= 0; }
};
extern std::array<server_slot, server_slots> net_slots;
extern int net_slot;  // of the request in progress

constexpr io_mode slot_mode(int slot) {
    return static_cast<io_mode>(slot + 1) << mode_server_shift;
}

// Move exactly these bytes over the current connection. A connection that fails, or on which nothing moves
// for minutes, ends the program.
void net_send(const_bytes bytes);
void net_recv(byte_span bytes);
// What a time-out reports of the request in progress: its operation, and 1 once a part of the reply is there.
extern int net_operation, net_reply_part;
void net_end_reply();  // nothing more may have come
// For replies that can't be right.
[[noreturn]] void net_broken_reply();
