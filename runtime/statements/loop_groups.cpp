/*
 * Finds which groups of a loop end or begin at a row, by comparing watched fields with the values
 * kept from the last row shown. For each row take_ended comes first, take_begun reuses its
 * comparisons, and show_row then keeps the new values. Groups that name the same item share one
 * watched field.
 */
#include "runtime/statements/loop_groups.h"

#include <algorithm>
#include <cstring>
#include <utility>

// Both kinds of loops have the same records, up to what only a SELECT has.
static_assert(sel_group_rec::next.at == extract_group_rec::next.at &&
              sel_group_rec::fields.at == extract_group_rec::fields.at);

// Members are initialised in the order of their declaration, and read_groups adds to `fields`, so
// that must be declared ahead of both group lists.
loop_groups::loop_groups(op_link first_before, op_link first_after, value_in_row value_of)
    : value(std::move(value_of)), before(read_groups(first_before)), after(read_groups(first_after)) {}

std::vector<loop_groups::group> loop_groups::read_groups(op_link first) {
    std::vector<group> groups;
    for (const auto record : table_list(prg->table, first, extract_group_rec::next)) {
        groups.push_back({record});
        for (const auto entry :
             table_list(prg->table, table_get(record, extract_group_rec::fields), list_rec::next))
            groups.back().fields.push_back(watch(table_get(entry, list_rec::item)));
    }
    return groups;
}

std::size_t loop_groups::watch(op_link item) {
    const auto found = std::ranges::find(fields, item, &watched_field::item);
    // Worked out before push_back, which can invalidate `found`. With two fields held, a new item
    // gets 2.
    const auto number = static_cast<std::size_t>(found - fields.begin());
    if (found == fields.end()) fields.push_back({item});
    return number;
}

bool loop_groups::has_changed(const group& of) {
    bool any = false;
    for (const std::size_t number : of.fields) {
        watched_field& field = fields[number];
        if (field.state == watched_field::unknown) {
            const auto now = value(field.item);
            // `shown` must already hold at least as many bytes as the new value.
            const bool is_same = std::memcmp(now.data(), field.shown.data(), now.size()) == 0;
            field.state = is_same ? watched_field::same : watched_field::changed;
        }
        any |= field.state == watched_field::changed;
    }
    return any;
}

std::span<const op_link> loop_groups::take(std::vector<group>& groups, bool all) {
    taken.clear();
    for (group& each : groups)
        if (!each.taken && (all || has_changed(each))) {
            each.taken = true;
            taken.push_back(each.record);
        }
    // A view of `taken`, which the next call overwrites.
    return taken;
}

std::span<const op_link> loop_groups::take_ended(bool all) {
    // A change lasts until show_row: with 5 shown, once a 7 was compared, a following 5 still
    // counts as changed.
    for (watched_field& field : fields)
        if (field.state == watched_field::same) field.state = watched_field::unknown;
    return take(after, all);
}

std::span<const op_link> loop_groups::take_begun(bool all) {
    return take(before, all);
}

void loop_groups::show_row() {
    bool may_differ = false;  // a section has run since the row was compared, and may have changed it
    for (std::vector<group>* const groups : {&before, &after})
        for (group& each : *groups) may_differ |= std::exchange(each.taken, false);
    for (watched_field& field : fields) {
        // The exchange stands first so that skipped fields are reset too.
        if (std::exchange(field.state, watched_field::unknown) != watched_field::changed && !may_differ)
            continue;
        const auto now = value(field.item);
        field.shown.assign(now.begin(), now.end());
    }
}
