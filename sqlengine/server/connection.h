// The socket of a connection process. Requests are read ahead and replies gathered, so that a client that
// asks for many rows at once costs few system calls. Whatever is gathered goes out before the process waits.
#pragma once

#include <csignal>
#include <optional>
#include <string_view>

#include "sqlengine/odbc_format.h"

extern int client_fd;  // -1 without a client

struct odbc_request {
    int operation, statement;
    std::string_view data;  // good until the next one is read
    bool too_long;          // then without its data

    std::string_view text() const { return data.substr(0, data.find('\0')); }
};

// None when the client has left or doesn't speak the protocol, and after `end_connection_soon`.
std::optional<odbc_request> read_head();
void write_status(int status, int value, std::string_view data = {});
void send_replies();

// For work that takes long: sends the replies so far, and throws when nobody waits for more.
struct connection_lost {};
void keep_in_touch();

// A signal handler: the connection ends at the next of the calls above.
void end_connection_soon(int signal);
extern volatile std::sig_atomic_t ending_signal;

// Gives the client up to ten seconds to read the last reply and hang up.
void close_connection();
