// Who holds the other end of a connection, when that is on this host: the system knows, so a daemon need not
// believe what its client says.
#pragma once

#include <sys/types.h>

struct local_peer {
    bool found = false;      // the client is on this host; else he has to prove who he is (server_proof.h)
    bool connected = false;  // a process holds his end, still: only then `owner` tells anything
    uid_t owner = 0;

    bool may_speak_for(uid_t user) const { return connected && (owner == user || owner == 0); }
};

local_peer find_local_peer(int socket);
