// The work of zorroll on one transaction log: it is followed to its end, the transactions that are still open
// there are undone, and the log is told so.
//
// 1. The log is only appended to, through the calls of its owner. Nothing is cut off but a torn last record;
//    after any other damage nothing is appended.
// 2. An RW follows its undo, and only one that was complete. Until then a later run finds the transaction
//    again.
// 3. A transaction has lost its writer only if that was dead before the log was read to its end. Any other
//    one is not marked, and a roll-back leaves it alone.
// 4. An EN says that no transaction is open.
// 5. Data files are taken before the log, as writers take them, and kept until the RW is written.
#pragma once

#include <chrono>
#include <string>

#include "dbaccess/log/shared_log.h"

// Until when a run waits for others, however many logs they keep locked. It begins with the first call.
std::chrono::steady_clock::time_point end_of_patience();
bool log_open(shared_log& log, const std::string& path);  // false when it can't be, which has been shown
void process_log(shared_log& log);                        // with the run log open

// For a backup: prints where the log ends, after what a killed program has left of its last change is in the
// log and in the files. What a copy would have only a half of is reported, and `totals.unfinished`.
void tell_log_end(shared_log& log);

// Rolls back the logs of all data directories in the session table.
void scan_utab();
