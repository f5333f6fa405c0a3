// Aggregates, and the folding of a select's rows into one for each group.
#include <cstring>

#include "lib/program_hooks.h"
#include "lib/values/value_stack.h"
#include "runtime/select/engine.h"

// Feeds aggregates and folds neighbouring rows with equal group columns into one. group_fetch
// reads one row ahead: a group ends when the first row of the next is in `joined_row`, where it
// waits for the following call. `next_group` carries that state between calls, and begin_reading
// resets it.
static void proc_aggr(const sel_state& select, sel_aggr& aggregate) {
    if (!aggregate.value.needs_value()) return void(++aggregate.value.count);
    const division_guard guard(select);
    sel_hooks.evaluate(aggregate.argument);
    aggregate.value.add();
}

template <class Use>
static void for_chain(sel_state& select, std::uint32_t first, Use use) {
    const table_view& table = table_of(select);
    for (const auto record : table_list(table, first, sel_aggr_rec::chain)) {
        const std::size_t number = table.get(record, sel_aggr_rec::number);
        // The number comes from the table and indexes the vector: with three aggregates, 3 is
        // already refused.
        if (number >= select.aggregates.size()) throw bad_table_link(record);
        use(select.aggregates[number]);
    }
}

void sel_proc_aggr(sel_state* select, std::uint32_t aggregates, bool behind_sections) {
    curr_sh = select;
    for_chain(*select, aggregates, [=](sel_aggr& aggregate) {
        // A call with false and one with true feed each aggregate of the chain once between them.
        if (aggregate.of_program == behind_sections) proc_aggr(*select, aggregate);
    });
}

void sel_reset_aggr(sel_state* select, std::uint32_t aggregates, bool group_only) {
    if (!group_only)
        return for_chain(*select, aggregates, [](sel_aggr& aggregate) { aggregate.value.clear(); });
    // The chain isn't looked at here, so read_group can pass 0 for it.
    for (sel_aggr& aggregate : select->aggregates)
        if (aggregate.of_group) aggregate.value.clear();
}

void push_aggr(std::uint32_t record) {
    const sel_aggr* const aggregate = find_aggregate(record);
    if (!aggregate) miscerror("Internal error in push_aggr");
    aggregate->value.push();
}

static bool is_same_group(const sel_state& select) {
    // Without group columns this holds for any two rows, and all of them make one group.
    return std::ranges::all_of(select.group, [&](const sel_item* item) {
        return std::memcmp(&select.joined_row[item->place], &select.group_row[item->place],
                           item->field.width()) == 0;
    });
}

// Adds up the group whose first row is in `joined_row`. Its last one is in `group_row` then, and the next
// group's first in `joined_row`.
static int read_group(sel_state& select, bool forwards, row_source source) {
    sel_reset_aggr(&select, 0, true);
    // group_fetch has left `row` on `group_row`, where the next record would overwrite the
    // finished group.
    select.row = select.joined_row.data();
    for (;;) {
        for (sel_aggr& aggregate : select.aggregates)
            if (aggregate.of_group) proc_aggr(select, aggregate);
        // Saved before the source is asked again, as that replaces the row and moves the loops on.
        std::ranges::copy(select.joined_row, select.group_row.begin());
        for (sel_object* const object : select.objects) object->row_record = object->loop.rowid;
        if (source(select, forwards) != 0) {
            select.next_group = sel_state::groups_over;
            // The end of the rows still completes the last group; only the next fetch reports it.
            return iserrno == ISERR_END ? 0 : -1;
        }
        if (!is_same_group(select)) return 0;
    }
}

int group_fetch(sel_state& select, bool forwards, row_source source) {
    if (select.next_group == sel_state::group_unread) {
        if (source(select, forwards) != 0) return -1;
        select.next_group = sel_state::group_begun;
    }
    // Rows A, A, B give A from two rows, then B from one, then ISERR_END. A group that fails
    // HAVING is passed over here.
    while (select.next_group == sel_state::group_begun) {
        if (read_group(select, forwards, source) != 0) return -1;
        select.row = select.group_row.data();
        compute_columns(select, true);
        if (row_passes(select, select.having)) return 0;
    }
    return io_fail(ISERR_END);
}
