// Which open transactions have changed a record. A dead program's locks are gone, so others go on with what
// it has left half done. Once they have committed that the record is theirs, even where it looks as the dead
// one left it, until that changes it again: its locks may have ended early.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include "dbutil/roll/log_records.h"

struct roll_file;
using record_id = std::pair<const roll_file*, std::int32_t>;  // by its file's first name and logged number
// With the first change of theirs where that tells what a rollback had done before the log could: they found
// a record there, though it had been deleted (it had returned, or it was another one), or they inserted one
// where it had stood. Nowhere: it tells nothing.
using taken_records = std::map<record_id, log_place>;

// A transaction is known by the offset of its BW.
class record_holders {
  public:
    enum change_kind { insertion, update, deletion };
    void note_change(const record_id& record, std::uint64_t transaction, change_kind kind, log_place place);
    // Outside of any transaction.
    void note_lone_change(const record_id& record, change_kind kind, log_place place);
    void note_end(std::uint64_t transaction, bool committed);
    void forget();

    // Whose changes of it nobody has followed for good, the last one first.
    std::vector<std::uint64_t> holders_of(const record_id& record) const;
    // Those of its records that others have changed after it, for good.
    const taken_records& taken_over(std::uint64_t transaction) const;

  private:
    struct hash {
        std::size_t operator()(const record_id& record) const {
            return std::hash<const void*>()(record.first) + static_cast<std::size_t>(record.second) * 8191;
        }
    };
    struct holder {
        std::uint64_t transaction;
        bool deleted;
        bool followed = false;    // others have changed what has that number
        log_place found_again{};  // see taken_records

        void note_change_of_others(change_kind kind, log_place place);
    };
    std::unordered_map<record_id, holder, hash> newest;
    std::map<record_id, std::vector<holder>> earlier;  // there is seldom any; the last one last
    std::unordered_map<std::uint64_t, std::vector<record_id>> changed;
    std::map<std::uint64_t, taken_records> lost;
};
