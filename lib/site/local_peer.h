// Who holds the other end of a connection, when that is on this host: the system knows, so a daemon need not
// believe what its client says.
#pragma once

#include <sys/types.h>

#include <csignal>
#include <cstdint>
#include <optional>
#include <string>

struct local_peer {
    bool found = false;      // the client is on this host; else he has to prove who he is (server_proof.h)
    bool connected = false;  // a process holds his end, still: only then `owner` tells anything
    uid_t owner = 0;

    bool may_speak_for(uid_t user) const { return connected && (owner == user || owner == 0); }
    bool may_serve(uid_t user) const;  // he himself, or an account of the system's
};

local_peer find_local_peer(int socket);
std::optional<uid_t> user_who_listens(std::uint16_t port);  // on this host
// Also one who has only taken the port, where the system tells that (since Linux 6.8).
std::optional<uid_t> user_who_has(std::uint16_t port);
// Whether the host is this one, and somebody listens there, but nobody whom `is_rightful_server` would
// believe. It looks the host up, which can take long.
bool only_strangers_listen(const std::string& host, std::uint16_t port, const std::string& user);

// For a server without a log-in: anybody on this host can listen where it should, as long as it doesn't. One
// on another host is believed, one on this host when it belongs to root, to this process's user, to the one
// named here or to an account of the system. Only after its first bytes: until then no process need hold the
// connection.
bool is_rightful_server(int socket, const std::string& user = {});
// The same for a server that speaks first. Waits for that, and is false also when `stopped` is set.
bool is_rightful_server(int socket, const std::string& user, const volatile std::sig_atomic_t& stopped);
