// Records that lie behind the place of a program that reads on with locks, and that it hasn't had. While it
// waited for one of them, their holder may have taken back a transaction: what he had moved ahead or deleted
// stands again where the program has passed.
//
// 1. After each wait, the records that the holder had locked are looked at. Those that lie between the start
//    of the way and its end now, and that it hasn't brought, are brought next; then it goes on from where it
//    stood.
// 2. A way begins where the program seeks a key or goes to an end of the file. Loops over one object keep
//    theirs apart.
// 3. What a holder has moved or deleted, and whom the program never had to wait for, it doesn't see.
#pragma once

#include "dbaccess/record_layer.h"
#include "dbaccess/record_numbers.h"
#include "lib/bytes.h"

// `key`: nullptr for an end of the file. See object_info for the numbers.
void begin_way(object_info& object, const std::uint8_t* key, std::uint32_t first_equal = 0,
               std::uint32_t last_equal = 0);

inline std::uint32_t record_number(const row_id& rowid) {
    return get_be32(rowid.data());
}
inline void note_on_way(object_info& object) {
    if (object.state == 'I') add_number(object.way.read, record_number(isrowid));
}
// A loop that locks its records has brought none yet: it has only looked at the first one.
inline void forget_looks(object_info& object) {
    object.way.read.clear();
}

// After a wait. Changes neither `isrowid` nor `iserrno`.
void look_for_passed(object_info& object);
// Reads the next one into `record`: 0, -1 with an error, or 1 when there is none: then the file stands where
// reading goes on.
int read_passed(object_info& object, io_mode lock, std::uint8_t* record, std::span<const io_range> fields);
