// TCP connections of the system's programs and daemons, and the names of hosts.
#pragma once

#include <netinet/in.h>

#include <csignal>
#include <cstdint>
#include <string>

#include "lib/descriptor.h"

inline constexpr int unknown_host = -2;
// A connected socket; -1 when the host refuses for a while, or `unknown_host`. The port is that of the named
// service when the system knows one. No further attempt is made once a signal's handler has set `gives_up`.
int open_server(const std::string& host, std::uint16_t port, const char* service,
                const volatile std::sig_atomic_t* gives_up = nullptr);
// False when the port can't be had, as when another daemon has it.
bool listen_for_clients(std::uint16_t port, const char* service);
// A port of which a daemon takes care for a service of its own, so that nobody can take it behind a crash.
struct listening_port {
    file_descriptor server{}, barred{};  // the second one at the addresses where nobody shall answer
};
listening_port listen_for_service(std::uint16_t port);  // without a `server` when the port can't be had
// To the program that this process runs next: there `listen_for_clients` has it. False with `errno`.
bool hand_over(const listening_port& port);
// Why; any user can listen at a port that is free for a moment, so he is named.
std::string connection_error(int error, std::uint16_t port, const char* service);
// The next client of this daemon, or -1. The first call starts to listen.
int open_client(std::uint16_t port, const char* service);
// A peer that is lost while nothing is on its way is noticed within minutes; with this, also one that never
// acknowledged an answer. Not for peers that may stop reading for long, as a printer without paper does.
void notice_loss_while_sending(int socket);
bool client_comes_soon();         // waits for one for a second, or until a signal comes
int close_socket(int value = 0);  // stops listening; returns the value

int get_node_name(std::string& name);  // this machine's full name: 0, or -1
// Replaces a host's name by its full one; its first address, or none (-1).
std::int64_t rhost(std::string& name);

// Both ends of a connection as seen from here; false with `errno` when it has none.
struct socket_ends {
    sockaddr_in own, peer;
};
bool get_socket_ends(int socket, socket_ends& ends);
