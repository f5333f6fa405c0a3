/*
 * Spares a join without a key from reading its object in full for each combination. After enough
 * full readings, one pass copies the row ids and joined values into memory; from then on each new
 * start looks up the matching numbers, and the cursor reads just those records by their ids. When
 * the file's state or the direction changes, what is held is no longer used and the cursor reads
 * on as usual.
 */
#include "runtime/select/join_lookup.h"

#include <algorithm>
#include <utility>

#include "dbaccess/isam/last_change.h"
#include "dbaccess/record_layer.h"
#include "lib/values/value_format.h"
#include "runtime/select/engine.h"

// Whether the file tells of changes. The modes of a screen move the object as they like, unless its rows are
// being sorted.
static bool may_help(const sel_state& select, const sel_object& object) {
    return object.info->state == 'I' && is_local(*object.info) &&
           (!select.has(sel_of_screen) || select.has(sel_sort_required));
}

bool join_lookup::is_good(const sel_object& object, bool forwards) const {
    // The direction counts because records are found in the order in which they were held.
    return known && forwards == held_forwards && isstate(object.info->o_fd) == state;
}

void join_lookup::hold(sel_state& select, sel_object& object, bool forwards) {
    std::vector<joined_records::held_field> fields;
    std::vector<const sel_item*> items;
    std::size_t length = rowid_length;
    partners.clear();
    for (const sel_join& join : object.joins) {
        // Joins left out here only make the lookup bring more records; joins_hold tests them all
        // later.
        if (!can_look_up(join.item->field, join.source->field)) continue;
        fields.push_back({length, join.item->field.desc});
        items.push_back(join.item);
        partners.push_back(join.source);
        length += static_cast<std::size_t>(join.item->field.size);
    }
    for (const value_join& join : object.value_joins) {
        fields.push_back({length, join.form});
        length += bytesize(join.form);
    }
    if (fields.empty()) return;
    known.emplace(length, fields);
    state = isstate(object.info->o_fd);
    held_forwards = forwards;
    std::vector<std::uint8_t> record(length);
    const auto value_of = [&select](const chain_part& part) { return part_value(select, part); };
    while (known && object.cursor.read(forwards) == 0) {
        note_loop_read(*object.info, object.loop, object.cursor.record());
        std::uint8_t* to = std::ranges::copy(object.info->rowid, record.data()).out;
        for (const sel_item* const item : items)
            to = std::copy_n(object.cursor.record() + item->field.offset, item->field.size, to);
        // The values of value joins are worked out from the row, so the record has to be there
        // first.
        put_into_row(select, object, object.cursor.record());
        if (!put_own_values(object.value_joins, value_of, to) || !known->add(record.data())) known.reset();
    }
    // Only a pass that reached the end with the file unchanged may be used, as a missing record
    // would be a missing row.
    if (known && iserrno == ISERR_END && is_good(object, forwards))
        known->put_in_order();
    else
        known.reset();
    object.cursor.start();
}

void join_lookup::look_up(sel_state& select, sel_object& object, bool forwards) {
    found.clear();
    if (!may_help(select, object)) return;
    // At a patience of 25, 30 uses set it back to 25, while 3 uses raise it to 50.
    if (known && !is_good(object, forwards)) {
        // Where the file changes all the time, it is held ever more seldom.
        patience = uses >= patience ? cost : 2 * patience;
        known.reset();
    }
    if (!known) {
        if (readings++ < patience) return;
        readings = uses = 0;
        hold(select, object, forwards);
        if (!known) patience *= 2;
    }
    if (!known || known->size() == 0) return;
    ++uses;
    std::vector<std::optional<plain_value>> sought;
    for (const sel_item* const partner : partners)
        sought.push_back(value_in(select.row + partner->place, partner->field.desc));
    // Same order as in hold, fields before value joins, since find matches them by position.
    for (const value_join& join : object.value_joins) sought.push_back(part_value(select, join.sought));
    found = known->find(sought);
    const std::uint32_t last = known->size() - 1;
    // The list is turned round because read takes the next number from its end.
    if (found.empty() || found.back() != last) found.push_back(last);
    std::ranges::reverse(found);
}

int join_lookup::read(sel_state& select, sel_object& object, bool forwards) {
    if (std::exchange(begins, false)) look_up(select, object, forwards);
    if (!found.empty() && is_good(object, forwards)) {
        row_id rowid;
        std::copy_n(known->at(found.back()), rowid_length, rowid.begin());
        found.pop_back();
        // If the record is absent, the cursor takes over for the rest.
        if (object.cursor.read_on_at(rowid) == 0) return 0;
        if (!is_absent_record()) return -1;
    }
    found.clear();
    return object.cursor.read(forwards);
}
