// The mirror's side of log shipping: the local log is kept a copy of the master's, byte for byte.
#pragma once

#include <cstdint>

#include "dbaccess/log/shared_log.h"

void check_if_alone();  // ends the run when another session lives on this machine
// The key that proves to the master who this user is. Later the super-user has only the rights of the
// database's owner, who can't read it.
void read_user_key();

// Whether mirroring may go on from the end of the local log; the operator is told when not.
bool validate_logs(shared_log& log);

enum class fetched { record, reset, nothing };
// Waits for the master's next record and appends it to the local log, or empties that as the master's was.
// `end` is the log's size. Nothing comes when the master is given up, or stays quiet `after_end_mark`.
fetched next_trans(shared_log& log, std::uint64_t& end, bool after_end_mark);

void leave_master();
