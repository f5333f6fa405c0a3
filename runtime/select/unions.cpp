// A UNION reads its branches one after the other. Its own items are those of the first branch.
#include <cerrno>
#include <utility>

#include "runtime/select/engine.h"

// The branch beside this one; beside none is the first in that direction.
static std::uint32_t next_branch(const sel_state& select, std::uint32_t branch, bool forwards) {
    const table_view& table = table_of(select);
    if (forwards) return table.get(branch != 0 ? branch : select.select, select_rec::branch);
    std::uint32_t before = 0;
    for (const auto each :
         table_list(table, table.get(select.select, select_rec::branch), select_rec::branch)) {
        if (each == branch) break;
        before = each;
    }
    return before;
}

static void take_columns(sel_state& select, const sel_state& branch) {
    auto from = branch.items.begin();
    for (const sel_item& item : select.items) {
        if (!is_result_column(item)) continue;
        from = std::find_if(from, branch.items.end(), is_result_column);
        if (from == branch.items.end()) break;
        const std::uint8_t* const value = branch.row + from->place;
        convert_value(value, from->field, select.row + item.place, item.field);
        if (sel_hooks.column_converted && from->field.desc != item.field.desc)
            sel_hooks.column_converted(value, from->field, select.row + item.place, item.field);
        // The copies of a field in other whole records go into the program's fields, too.
        for (const sel_item* copy = item.ring; copy != &item; copy = copy->ring)
            if (copy->has(sel_item_rec::ring_duplicate) && copy->field.field == item.field.field)
                convert_value(value, from->field, select.row + copy->place, copy->field);
        ++from;
    }
}

void hold_union_row(sel_state& select) {
    sel_state& branch = *select.branch;
    curr_sh = &branch;
    sel_hold_row(&branch, false);
    if (!branch.as_read.empty()) {
        compute_renewed_row(branch);
        select.as_read = select.joined_row;
        take_columns(select, branch);
        std::ranges::copy(std::exchange(branch.as_read, {}), branch.joined_row.begin());
    }
    curr_sh = &select;
}

// The rows of a sorted UNION come when its branches have ended: no record of theirs may stay current.
static void end_branch(sel_state& select) {
    if (!select.branch) return;
    for (const sel_object* const object : select.branch->objects)
        if (object->info->selection == select.branch->owner) object->info->o_flags |= ob_at_end;
    sel_finish(std::exchange(select.branch, nullptr));
    curr_sh = &select;
}

int union_fetch(sel_state& select, bool forwards) {
    int result =
        select.branch ? sel_fetch(select.branch, forwards ? sel_next : sel_previous) : io_fail(ISERR_END);
    while (result != 0 && iserrno == ISERR_END) {
        const std::uint32_t next = next_branch(select, select.branch ? select.branch->select : 0, forwards);
        end_branch(select);
        if (next == 0) return io_fail(ISERR_END);
        const host_values values = sel_host_values(&select);
        select.branch = sel_start(next, {}, false, &values);
        if (!select.branch) return io_fail(EINTR);
        result = sel_fetch(select.branch, forwards ? sel_first : sel_last);
    }
    curr_sh = &select;
    select.failed = select.branch->failed;
    if (result == 0) take_columns(select, *select.branch);
    return result;
}
