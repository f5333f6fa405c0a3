#include "dbutil/roll/record_holders.h"

#include <algorithm>

void record_holders::note_change(const record_id& record, std::uint64_t transaction) {
    const auto [holder, is_new] = newest.try_emplace(record, transaction);
    if (!is_new && holder->second == transaction) return;
    if (!is_new) earlier[record].push_back(std::exchange(holder->second, transaction));
    changed[transaction].push_back(record);
}

void record_holders::note_lone_change(const record_id& record) {
    const auto holder = newest.find(record);
    if (holder == newest.end()) return;
    lost[holder->second].insert(record);
    if (const auto others = earlier.find(record); others != earlier.end())
        for (const std::uint64_t other : others->second) lost[other].insert(record);
}

void record_holders::note_end(std::uint64_t transaction, bool committed) {
    lost.erase(transaction);
    const auto own = changed.extract(transaction);
    if (!own) return;
    for (const record_id& record : own.mapped()) {
        const auto others = earlier.find(record);
        if (others == earlier.end()) {
            newest.erase(record);
            continue;
        }
        std::vector<std::uint64_t>& list = others->second;
        if (committed)
            for (const std::uint64_t other : list) lost[other].insert(record);
        if (std::uint64_t& holder = newest[record]; holder == transaction) {
            holder = list.back();
            list.pop_back();
        } else {
            std::erase(list, transaction);
        }
        if (list.empty()) earlier.erase(others);
    }
}

void record_holders::forget() {
    *this = {};
}

const record_ids& record_holders::taken_over(std::uint64_t transaction) const {
    static const record_ids none;
    const auto found = lost.find(transaction);
    return found == lost.end() ? none : found->second;
}
