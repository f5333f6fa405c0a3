/*
 * Reverses changes that other transactions made to a held record, one per call of take_back_one,
 * so that its caller can try its own change again after each. A holder's changes are gathered from
 * the log when first needed and kept in standing, where they dwindle from call to call until
 * forget drops them. A change is reversed only where the file still shows its after image.
 */
#include "dbutil/roll/untold_undo.h"

#include <algorithm>

#include "dbutil/roll/undo.h"

// The number is mapped there and back: a record that belongs to another logged number counts as
// absent, and content ends up empty.
bool stands(roll_file& file, std::int32_t logged, std::vector<std::uint8_t>& content) {
    const std::int32_t here = tr_get_recno(file, logged);
    if (isam_read(file, here, content) != 0 || tr_logged_recno(file, here) != logged) content.clear();
    return !content.empty();
}

bool untold_undo::is_held_by_others(const record_id& record) const {
    return std::ranges::any_of(holders.holders_of(record), [&](std::uint64_t one) { return one != own; });
}

untold_undo::changes untold_undo::changes_of(std::uint64_t begin) {
    changes found;
    const auto note = [&](const log_record& change, roll_file* file) {
        if (file) found.emplace_back(change.place(), file);
    };
    try {
        for (const auto& [id, writer] : sessions)
            for (const transaction& open : writer.open)
                if (open.first == begin) walk_back(log, open, note);
    } catch (const log_damage&) {
        found.clear();  // it is reported when the transaction is undone
    }
    // walk_back gives the newest first; reversed, the newest is at the back, where take_back_one
    // pops it.
    std::ranges::reverse(found);
    return found;
}

bool untold_undo::take_back(const log_record& change, roll_file& file) {
    if (!open_data_file(file)) return false;
    stands(file, change.number(), now);
    // A deleted record leaves now empty, which equals the empty after image of a deletion, so the
    // insert below can undo it.
    if (!std::ranges::equal(now, change.after())) return false;
    std::int32_t here = tr_get_recno(file, change.number());
    if (change.before().empty()) return isam_delete(file, tr_take_recno(file, change.number())) == 0;
    if (!now.empty()) return isam_update(file, here, change.before()) == 0;
    if (isam_insert(file, here, change.before()) != 0) return false;
    tr_map_recno(file, change.number(), here);
    return true;
}

bool untold_undo::take_back_one(const record_id& record) {
    for (const std::uint64_t holder : holders.holders_of(record)) {
        if (holder == own) continue;
        const auto [entry, is_new] = standing.try_emplace(holder);
        changes& left = entry->second;
        if (is_new) left = changes_of(holder);
        while (!left.empty()) {
            const auto [place, file] = left.back();
            // Popped before it is tried, so a change that can't be taken back isn't tried again.
            left.pop_back();
            const log_record change = read_record(log, place, room);
            if (!holders.taken_over(holder).contains({file->first_name, change.number()}) &&
                take_back(change, *file))
                return true;
        }
    }
    return false;
}
