// Several sessions over one connection. Behind its first word all bytes travel in frames that name their
// session; the bodies of a session's frames are what an ordinary connection carries, with that word first.
// What a session reads at once (a word, a text of the log-in, a request's head, a payload) lies in one frame.
#pragma once

#include <cstddef>

#include "lib/records.h"

inline constexpr int net_multiplexed = 6998;

struct isam_mux_frame {
    static constexpr be16_at size{0};     // of the whole frame
    static constexpr be32_at tag{2};      // the client's own; replies repeat that of the session's last frame
    static constexpr be32_at session{6};  // its process id; 0 asks for a new one
    static constexpr std::size_t head_size = 10, longest = 4122;
    static constexpr int goodbye = -1;  // in place of a size: ends the connection and all its sessions
};

// Serves a connection whose first word was `net_multiplexed`.
[[noreturn]] void mux_server();
