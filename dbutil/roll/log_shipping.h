// What a mirror (zorroll -m) and its master's log server (zorcplog) say to each other. Words and longs are
// signed and big-endian, of 2 and 4 bytes. The mirror opens with a word that tells the length of the log's
// path, and the path; from another host a zero byte, his user's name, a blank and a proof (server_proof.h)
// count as its end. The answer is 0 or an error number, or for a user who asks for it `ship_question` and a
// question; his proof follows, its length first, and gets the answer. Then each request is a word, and is
// answered by one. From another host the mirror first has the master prove that he knows the user's key, too.
#pragma once

#include <cstdint>
#include <functional>

#include "lib/bytes.h"

inline constexpr std::uint16_t ship_port = 6971;
inline constexpr char ship_service[] = "zorcplog";
inline constexpr int ship_longest_path = 259;
inline constexpr char ship_master_name[] = "zorcplog";  // as who he makes it, from his end to the mirror's

enum log_ship_request {
    ship_next = 1,       // answer: the record's length, which its bytes follow, or one of those below
    ship_seek = 2,       // with the offset as a long
    ship_quit = 3,       // no answer
    ship_check_end = 4,  // is the next head an EN? Moves behind it
    ship_prove = 5,      // answer: the length of the master's proof, which follows
};
enum log_ship_answer {
    ship_ok = 0,
    ship_no_record = 0,  // for `ship_quiet_seconds`
    ship_failed = -1,
    ship_reset = -2,  // the log has been begun anew, and the next record is its first
};
inline constexpr int ship_question = 0x7000;
inline constexpr int ship_quiet_seconds = 10;
inline constexpr int ship_patience_seconds = 60;  // for each read and write

// All of the bytes: 0 or an error number, which is ETIMEDOUT for a silent peer and for one that has gone.
// Signals are served meanwhile, and `while_waiting` is called a few times in a second.
int ship_read(int socket, byte_span to, const std::function<void()>& while_waiting = {},
              int seconds = ship_patience_seconds);
int ship_write(int socket, int word, const_bytes behind = {});
