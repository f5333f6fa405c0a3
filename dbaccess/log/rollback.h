// What the log's writers and its undoing share.
#pragma once

#include "dbaccess/log/trans_log.h"

// Appends the record being built, its head filled in; -1 with `iserrno` and no further consequence. Waits
// this many seconds for room on a full disk.
int wr_tr_head(tr_rec_type type, int length, bool chain, int waits = tr_full_disk_waits);
std::uint32_t tr_own_pid();
