// The SELECT loop runs its sections over the rows of a selection, with groups that begin and end where their
// items change.
#include <span>
#include <utility>

#include "dbaccess/record_layer.h"
#include "runtime/select/select.h"
#include "runtime/statements/loop_groups.h"
#include "runtime/statements/loop_result.h"
#include "runtime/statements/statements.h"
#include "runtime/statements/typed_values.h"

namespace {

struct row_loop {
    sel_state* selection;
    loop_groups groups;
    row_fields fields;
    row_keeper keeper;

    row_loop(op_link select, op_link before, op_link after)
        : selection(sel_start(select)),
          groups(before, after, [this](op_link item) { return sel_item_value(selection, item); }) {}
    ~row_loop() { sel_finish_keeping_plan(selection); }
    row_loop(const row_loop&) = delete;
    row_loop& operator=(const row_loop&) = delete;

    // A failed read is not the end of the rows: the sections would take a part of them for all.
    bool fetch() {
        if (sel_fetch(selection, sel_next) == 0) return true;
        if (iserrno != ISERR_END) sel_report_failure(selection);
        return false;
    }
    walk_stop run_next_section(op_link statements) {
        for (const sel_object* const object : selection->objects) leave_other_record(*object->info);
        return run_section(keeper, statements);
    }
    walk_stop run_sections(std::span<const op_link> of_groups) {
        walk_stop result = walk_ended;
        for (const op_link group : of_groups) {
            if (result == walk_ended) result = run_next_section(table_get(group, sel_group_rec::statements));
            // Also where a CONTINUE has left out the section: the next group has its own totals.
            if (const op_link aggregates = table_get(group, sel_group_rec::aggregates))
                sel_reset_aggr(selection, aggregates);
        }
        return result;
    }
    // The row that no section has seen stays nobody's.
    void free_row_ahead() {
        const sel_object& object = *selection->objects.front();
        if (object.loop.place == running_loop::here) release_previous_lock(*object.info);
    }
    // The sections behind a group, while the file has moved on already. When the loop ends with them,
    // the object may stand on another record than the fields show.
    walk_stop end_groups(std::span<const op_link> ended, bool all) {
        sel_flag_nocurr(selection);
        const walk_stop result = run_sections(ended);
        const loop_step step = step_after(result);
        if (!all && (step == loop_step::go_on || step == loop_step::next_record))
            sel_flag_curr(selection);
        else if (!all && selection->has(sel_rowid_mode))
            free_row_ahead();
        return result;
    }
    void add_up(op_link after, bool behind_sections) {
        for (; after != 0; after = table_get(after, sel_group_rec::next))
            if (const op_link aggregates = table_get(after, sel_group_rec::aggregates))
                sel_proc_aggr(selection, aggregates, behind_sections);
    }
};

}  // namespace

// One row: the groups that end before it, those that begin with it, and the body.
static walk_stop process_row(row_loop& loop, op_link detail, op_link before, op_link after, bool first) {
    while (!first && after != 0) {
        const auto ended = loop.groups.take_ended();
        const walk_stop result = loop.end_groups(ended, false);
        const loop_step step = step_after(result);
        if (step != loop_step::go_on && step != loop_step::next_record) return result;
        if (ended.empty()) break;
        if (!sel_renew_row(loop.selection)) return walk_ended;
    }
    sel_hold_row(loop.selection, after != 0);
    if ((before | after) != 0) loop.keeper.show_records(sel_row_records(loop.selection));
    loop.keeper.show_row([&] { sel_mv_fields(loop.selection); });
    loop.add_up(after, false);
    walk_stop result = loop.run_sections(loop.groups.take_begun(first));
    loop.groups.show_row();
    if (result == walk_ended)
        result = before != 0 ? loop.run_next_section(detail) : run_section(loop.keeper, detail);
    const loop_step step = step_after(result);
    if (after != 0 && (step == loop_step::go_on || step == loop_step::next_record)) {
        loop.keeper.put_back();
        loop.add_up(after, true);
    }
    return result;
}

walk_stop select_loop(op_link select, op_link detail, op_link before, op_link after) {
    io_op_description = "SELECT";
    row_keeper typed;
    row_loop loop(select, before, after);
    if (!loop.selection) return backed_out;  // of its sort
    const bool has_sections = (detail | before | after) != 0;
    for (const sel_object* const object : loop.selection->objects)
        if (has_sections && object->whole_record && keep_typed_values(typed, *object->info)) break;
    if ((before | after) != 0) {
        loop.fields = sel_row_fields(loop.selection);
        loop.keeper.start(loop.fields);
    }
    bool any_row = false;
    while (loop.fetch()) {
        const walk_stop result = process_row(loop, detail, before, after, !std::exchange(any_row, true));
        const loop_step step = step_after(result);
        if (step == loop_step::end) return walk_ended;
        if (stops_loops(step)) return result;
    }
    if (!any_row) return walk_ended;
    const walk_stop result = loop.end_groups(loop.groups.take_ended(true), true);
    typed.put_back();
    return step_after(result) == loop_step::leave ? result : walk_ended;
}
