// How a user and a file server on another host prove to each other who they are. They share a key; what
// travels is a proof made with it from the user's name, or the service's, the time and the addresses and
// ports of both ends. So it fits no other connection. Who listens while the server is away could show a
// user's proof to the real one within its minute, from the same port. So a user who writes `login_asks` in
// its place is asked a question first, and makes the proof from his name, a blank and that. See
// dbutil/server/file_server.h for the files that hold the keys.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>
#include <string_view>

#include "dbaccess/remote/sockets.h"

inline constexpr std::int64_t proof_lifetime = 60;           // seconds, either way
inline constexpr char user_key_file[] = "/.zorserver.keys";  // in the user's home directory: host and key

inline constexpr char login_asks[] = "?";
inline constexpr std::size_t question_size = 32;
std::string make_login_question();  // never the same

// The last key behind a name in a file of lines "NAME KEY". None when there is no such line, when the key is too
// short to be one, or when anybody but the file's owner can read it.
std::string find_server_key(const std::string& path, uid_t owner, std::string_view name);

// "TIME PROOF", for a connection from `client` to `server`.
std::string make_login_proof(std::string_view key, std::string_view user, std::int64_t time,
                             const sockaddr_in& client, const sockaddr_in& server);
bool is_login_proof(std::string_view proof, std::string_view key, std::string_view user, std::int64_t now,
                    const sockaddr_in& client, const sockaddr_in& server);
