#include "dbutil/roll/record_holders.h"

#include <algorithm>

void record_holders::note_change(const record_id& record, std::uint64_t transaction) {
    if (const auto own = lost.find(transaction); own != lost.end()) own->second.erase(record);
    const auto [holder, is_new] = newest.try_emplace(record, transaction);
    if (!is_new && holder->second == transaction) return;
    bool is_first = true;
    if (!is_new) {
        std::vector<std::uint64_t>& others = earlier[record];
        is_first = std::erase(others, transaction) == 0;
        others.push_back(std::exchange(holder->second, transaction));
    }
    if (is_first) changed[transaction].push_back(record);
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
        const auto place = std::ranges::find(list, transaction);
        if (committed)
            for (auto other = list.begin(); other != place; ++other) lost[*other].insert(record);
        if (place != list.end()) {
            list.erase(place);
        } else {
            newest[record] = list.back();
            list.pop_back();
        }
        if (list.empty()) earlier.erase(others);
    }
}

void record_holders::forget() {
    *this = {};
}

std::vector<std::uint64_t> record_holders::holders_of(const record_id& record) const {
    const auto holder = newest.find(record);
    if (holder == newest.end()) return {};
    std::vector<std::uint64_t> list{holder->second};
    if (const auto others = earlier.find(record); others != earlier.end())
        list.insert(list.end(), others->second.rbegin(), others->second.rend());
    std::erase_if(list, [&](std::uint64_t one) { return taken_over(one).contains(record); });
    return list;
}

const record_ids& record_holders::taken_over(std::uint64_t transaction) const {
    static const record_ids none;
    const auto found = lost.find(transaction);
    return found == lost.end() ? none : found->second;
}
