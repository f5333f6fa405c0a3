/*
 * Tracks, for each record, the open transactions that changed it, in order of their last change.
 * `newest` holds the last one and `earlier` the others; `changed` leads note_end back to a
 * transaction's records, and `lost` holds what others have taken over for good.
 */
#include "dbutil/roll/record_holders.h"

#include <algorithm>

void record_holders::holder::note_change_of_others(change_kind kind, log_place place) {
    // Only the first change by others counts: an update or deletion after this holder deleted the
    // record, or an insertion where it had not.
    if (!followed && deleted != (kind == insertion)) found_again = place;
    followed = true;
}

void record_holders::note_change(const record_id& record, std::uint64_t transaction, change_kind kind,
                                 log_place place) {
    if (const auto own = lost.find(transaction); own != lost.end()) own->second.erase(record);
    const holder changer{transaction, kind == deletion};
    const auto [entry, is_new] = newest.try_emplace(record, changer);
    holder& last = entry->second;
    bool is_first = is_new;
    if (!is_new && last.transaction != transaction) {
        last.note_change_of_others(kind, place);
        std::vector<holder>& others = earlier[record];
        // A transaction stands once per record: with 100, 200, 100 the old entry of 100 goes, 200
        // becomes the earlier one, and `changed` gets no second entry.
        is_first =
            std::erase_if(others, [&](const holder& one) { return one.transaction == transaction; }) == 0;
        others.push_back(last);
    }
    last = changer;
    if (is_first) changed[transaction].push_back(record);
}

void record_holders::note_lone_change(const record_id& record, change_kind kind, log_place place) {
    const auto last = newest.find(record);
    if (last == newest.end()) return;
    // Without a transaction the change is final at once, so all holders lose the record.
    last->second.note_change_of_others(kind, place);
    lost[last->second.transaction][record] = last->second.found_again;
    if (const auto others = earlier.find(record); others != earlier.end())
        for (const holder& other : others->second) lost[other.transaction][record] = other.found_again;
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
        std::vector<holder>& list = others->second;
        const auto place = std::ranges::find(list, transaction, &holder::transaction);
        // Only those before it lose the record. If 200 commits among 100, 200, 300, then 100 loses
        // it and 300 stays the newest.
        if (committed)
            for (auto other = list.begin(); other != place; ++other)
                lost[other->transaction][record] = other->found_again;
        if (place != list.end()) {
            list.erase(place);
        } else {
            // The ended transaction was the newest, so the one before it moves up, keeping its
            // found_again.
            newest.at(record) = list.back();
            list.pop_back();
        }
        // A list kept here is never empty; list.back() above relies on that.
        if (list.empty()) earlier.erase(others);
    }
}

void record_holders::forget() {
    *this = {};
}

std::vector<std::uint64_t> record_holders::holders_of(const record_id& record) const {
    const auto last = newest.find(record);
    if (last == newest.end()) return {};
    std::vector<std::uint64_t> list{last->second.transaction};
    if (const auto others = earlier.find(record); others != earlier.end())
        for (auto other = others->second.rbegin(); other != others->second.rend(); ++other)
            list.push_back(other->transaction);
    std::erase_if(list, [&](std::uint64_t one) { return taken_over(one).contains(record); });
    return list;
}

const taken_records& record_holders::taken_over(std::uint64_t transaction) const {
    // Shared by all calls that find nothing, so a reference can be returned.
    static const taken_records none;
    const auto found = lost.find(transaction);
    return found == lost.end() ? none : found->second;
}
