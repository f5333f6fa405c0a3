// The programs that have written a log: the files behind their handles and the transactions that they have
// not ended.
//
// Process ids come round, and the log doesn't tell when. So a transaction notes for itself which files it has
// changed, and stays open beside a later one of the same id.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "dbutil/roll/data_files.h"
#include "dbutil/roll/log_records.h"

struct transaction {
    std::uint32_t pid = 0;
    std::uint16_t uid = 0;
    std::uint32_t time = 0;           // of its beginning
    std::uint64_t first = 0;          // offset of its BW
    log_place last;                   // its newest record, where the way back starts
    bool superseded = false;          // by a later one of its process id
    bool orphan = false;              // its writer will never end it
    bool has_copies = false;          // of its deleted records, perhaps: a recovery was at work
    std::map<int, roll_file*> files;  // by handle; null for one that was unknown

    bool is_empty() const { return last.offset == first; }
};

struct session_file {
    roll_file* file;
    bool lines;  // of text, which are added at its end
};

struct session {
    std::map<std::pair<int, file_kind>, session_file> files;  // by handle
    std::vector<transaction> open;                            // oldest first
    std::map<int, roll_file*> undone_files;                   // for the MR records behind an RW

    transaction* current() { return open.empty() || open.back().superseded ? nullptr : &open.back(); }
    void begin(const log_record& record);
    std::optional<transaction> take_rolled_back(const log_record& record);  // the one that an RW means

    // Null for an unknown handle, which is reported.
    const session_file* get_uf(const log_record& record, file_kind kind) const;
    bool is_idle() const { return files.empty() && open.empty() && undone_files.empty(); }
};

using session_list = std::map<std::pair<std::uint32_t, std::uint16_t>, session>;  // by pid and uid

// Whether the process that has written a record at that time is still there.
bool still_runs(std::uint32_t process, std::uint32_t written);
// Whether the process that began it still runs, with this log open.
bool writer_lives(const transaction& open, int log_descriptor);
