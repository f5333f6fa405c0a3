// What dead programs had taken back of their work before they could tell the log. A roll-forward does all of
// it again, and finds it in the way of what others did then, which the log says was possible. So it takes
// back, like their writers, the newest changes first, and only as many as it must.
#pragma once

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "dbutil/roll/record_holders.h"
#include "dbutil/roll/sessions.h"

class untold_undo {
  public:
    untold_undo(shared_log& followed, const session_list& writers, const record_holders& of_records)
        : log(followed), sessions(writers), holders(of_records) {}

    static constexpr std::uint64_t no_transaction = UINT64_MAX;
    std::uint64_t own = no_transaction;  // that of the change which is to be done again

    bool is_held_by_others(const record_id& record) const;
    // Takes back one more change of those others; false when that is impossible.
    bool take_back_one(const record_id& record);
    void forget() { standing.clear(); }

  private:
    using changes = std::vector<std::pair<log_place, roll_file*>>;
    changes changes_of(std::uint64_t begin);
    bool take_back(const log_record& change, roll_file& file);

    shared_log& log;
    const session_list& sessions;
    const record_holders& holders;
    std::map<std::uint64_t, changes> standing;  // oldest first
    std::vector<std::uint8_t> now, room;
};

// Whether the record is there, and not another one in its place.
bool stands(roll_file& file, std::int32_t logged, std::vector<std::uint8_t>& content);
