// Which open transactions have changed a record. A dead program's locks are gone, so others go on with what
// it has left half done. Once they have committed that the record is theirs, even where it looks as the dead
// one left it, until that changes it again: its locks may have ended early.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

struct roll_file;
using record_id = std::pair<const roll_file*, std::int32_t>;  // by its file's first name and logged number
using record_ids = std::set<record_id>;

// A transaction is known by the offset of its BW.
class record_holders {
  public:
    void note_change(const record_id& record, std::uint64_t transaction);
    void note_lone_change(const record_id& record);  // outside of any transaction
    void note_end(std::uint64_t transaction, bool committed);
    void forget();

    // Whose changes of it nobody has followed for good, the last one first.
    std::vector<std::uint64_t> holders_of(const record_id& record) const;
    // Those of its records that others have changed after it, for good.
    const record_ids& taken_over(std::uint64_t transaction) const;

  private:
    struct hash {
        std::size_t operator()(const record_id& record) const {
            return std::hash<const void*>()(record.first) + static_cast<std::size_t>(record.second) * 8191;
        }
    };
    std::unordered_map<record_id, std::uint64_t, hash> newest;
    std::map<record_id, std::vector<std::uint64_t>> earlier;  // there is seldom any; the last one last
    std::unordered_map<std::uint64_t, std::vector<record_id>> changed;
    std::map<std::uint64_t, record_ids> lost;
};
