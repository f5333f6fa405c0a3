// What the log's writers and its undoing share.
#pragma once

#include "dbaccess/trans_log.h"

struct tr_change {
    tr_rec_type type;
    int handle;
    std::int32_t number;
    const_bytes before;  // the record before an update or delete
};

// Reverses one change of an indexed file and returns the number that the record has then (0: none), or -1.
std::int32_t tr_undo(const tr_change& change);

// Appends the record being built, its head filled in; -1 with `iserrno` and no further consequence.
int wr_tr_head(tr_rec_type type, int length, bool chain);
std::uint32_t tr_own_pid();
