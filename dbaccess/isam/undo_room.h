// The room that the files keep so that changes can be taken back on a full disk, whatever other processes
// have done to the trees meanwhile. The control file has the sum for all handles; every change that needs
// more room itself must leave that much. The share of a dead process stays until nobody has the file open.
#pragma once

#include "dbaccess/isam/pages.h"

inline bool is_empty(const undo_room& room) {
    return (room.key_pages | room.inserts | room.deletes) == 0;
}
void operator+=(undo_room& sum, const undo_room& share);
void operator-=(undo_room& sum, const undo_room& share);

// New pages that putting one entry into this tree can take.
std::uint64_t pages_for_entry(const file_change& change, int tree);

// Pages that the index file must have room for beside those in use, as page 1 `meta` tells them.
std::uint64_t pages_for_undo(const file_change& change, const std::uint8_t* meta);

// Makes the journals large enough for taking the change back: 0 or an error number.
int keep_journal_for_undo(file_change& change);
