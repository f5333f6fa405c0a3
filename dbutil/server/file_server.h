// zorserver, the daemon through which programs on other hosts use the data files of this one. Every
// connection has a process of its own, which takes on the identity of its user and then does with its own
// copy of the database layer what the requests say.
//
// Who may log in:
//
// From the same host a user is who the system says owns his end of the connection. Nothing is to be set up.
//
// From another host a user proves that he knows a key, which he shares with this server alone. Make one with
// `openssl rand -hex 32` and enter it in two files that only their owners may read (mode 600):
//
//   on the server, owned by root:   lib/zorserver.keys in the installation   USER KEY
//   on the user's host, his own:    .zorserver.keys in his home directory    HOST KEY
//
// HOST is the server's name as it stands in file names or in ZORSERVER. A file that others can read counts as
// missing, and so does a key of less than 32 characters. The clocks of both hosts must agree to a minute.
// With the same key the server then proves to be none of this host's users, who could listen while it is
// away.
//
// Address translation between the hosts makes a proof worthless; an ssh tunnel arrives as a local user. A
// relay on this host that root runs speaks for every user, and needs one on the user's host that he believes.
#pragma once

#include <poll.h>

#include <ctime>
#include <span>
#include <string>

#include "dbaccess/remote/server_format.h"

struct server_process {
    std::string name;                  // as called, in front of every message
    std::string data_directory;        // of all sessions; empty: each starts in its user's home directory
    int client = -1;                   // the connection's socket
    bool is_multiplexed = false;       // `client` leads to the process that holds the connection
    int shared_connection = -1;        // then the connection itself, until the log-in is judged
    std::string proof;                 // who this is, for a client on another host
    bool get_first_directory = false;  // the first file with a full path names the session's directory
    bool has_temporary_files = false;  // in the private directory
};
extern server_process server_state;

int run_file_server(int count, char** arguments);

// Serves one connection, from its first word to its end.
[[noreturn]] void serve_connection(int client);
// The requests of a user who has logged in.
[[noreturn]] void serve_requests();
// Takes on the identity of the user at the other end of the connection, or ends the process.
void validate_user();

// Bytes of the connection. When it is gone, or SIGTERM has come, the process ends.
void read_net(byte_span to);
int read_word();
void server_write_net(const_bytes bytes);
void send_word(int value);
net_bytes take_unread();  // what has arrived and was not asked for
// Waits until a socket is ready, or ends the process. No time: for ever.
void wait_for_sockets(std::span<pollfd> sockets, std::time_t seconds);

[[gnu::format(printf, 1, 2)]] void server_message(const char* format, ...);
// Rolls back, closes and leaves; the `tidy_up` of every process of the daemon.
void end_server_process(int status);
