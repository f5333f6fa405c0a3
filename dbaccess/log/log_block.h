// What the control file of a log holds behind the owner and the rows that it has in common with that of an
// indexed file. Lives in memory shared by processes of one machine. See shared_log.h for the rules.
#pragma once

#include <atomic>
#include <climits>

#include "dbaccess/log/shared_log.h"
#include "dbaccess/log/trans_log.h"

struct log_slot {
    std::uint64_t offset : 40 = 0;  // the log has whole records up to here; those of the slot come next
    std::uint64_t length : 23 = 0;  // 0: empty
    std::uint64_t staged : 1 = 0;   // else they are due
};
static_assert(std::atomic<log_slot>::is_always_lock_free);
inline constexpr std::uint64_t log_size_limit = std::uint64_t{1}
                                                << 40;  // records point at each other with 40 bits

struct log_block {
    std::uint64_t mark;
    std::uint64_t inode;  // of the log
    std::atomic<log_slot> slot;
    std::uint64_t reserved;              // the log can grow to this size, whatever else fills the disk
    std::atomic<std::uint32_t> writers;  // the most that had the log open at once
    std::uint8_t first_head[tr_rec_head::size];  // tells this log from one that has taken its place

    // The evidence of staged records.
    log_evidence::facts facts;
    std::uint32_t path_length;
    char path[PATH_MAX];
    std::uint8_t before[tr_max_record];

    std::uint8_t records[log_slot_size];
};

inline constexpr std::size_t log_block_at =
    (rows_block + max_rows * sizeof(std::uint32_t) / page_size) * page_size;

inline void set_slot(log_block& block, std::uint64_t offset, std::size_t length = 0, bool staged = false) {
    storage_step();
    block.slot.store({offset, length, staged}, std::memory_order_release);
    storage_step();
}
