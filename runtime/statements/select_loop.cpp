// The SELECT loop runs its sections over the rows of a selection, with groups that begin and end where their
// items change.
#include <algorithm>
#include <cstring>
#include <utility>

#include "dbaccess/record_layer.h"
#include "runtime/field_addressing.h"
#include "runtime/select/select.h"
#include "runtime/statements/loop_result.h"
#include "runtime/statements/statements.h"
#include "runtime/statements/typed_values.h"

namespace {

// An item that some group depends on, with its value in the current group: that of the row, whatever the
// program's fields hold by now.
struct watched_item {
    op_link item;
    std::vector<std::uint8_t> value;
    bool changed = true;
};

struct row_loop {
    sel_state* selection;
    std::vector<watched_item> items;
    std::vector<op_link> groups_done;  // since the last row
    row_id shown{};  // of a select whose rows are to be changed: the record of the last one
    std::vector<std::uint8_t> shown_record;
    row_fields fields;
    row_keeper keeper;

    explicit row_loop(op_link select) : selection(sel_start(select)) {}
    ~row_loop() { sel_finish_keeping_plan(selection); }
    row_loop(const row_loop&) = delete;
    row_loop& operator=(const row_loop&) = delete;

    // A failed read is not the end of the rows: the sections would take a part of them for all.
    bool fetch() {
        if (sel_fetch(selection, sel_next) == 0) return true;
        if (iserrno != ISERR_END) sel_report_failure(selection);
        return false;
    }
    watched_item* find(op_link item) {
        for (watched_item& watched : items)
            if (watched.item == item) return &watched;
        return nullptr;
    }
    void watch(op_link groups) {
        for (const auto group : table_list(prg->table, groups, sel_group_rec::next))
            for (const auto entry :
                 table_list(prg->table, table_get(group, sel_group_rec::fields), list_rec::next)) {
                const op_link item = table_get(entry, list_rec::item);
                if (find(item)) continue;
                const op_link field = table_get(item, sel_item_rec::field);  // an array counts as a whole
                const int size = element_size(field) * element_count(field);
                items.push_back({item, std::vector<std::uint8_t>(static_cast<std::size_t>(size))});
            }
    }
    bool is_changed(op_link group) {
        for (op_link entry = table_get(group, sel_group_rec::fields); entry != 0;
             entry = table_get(entry, list_rec::next))
            if (find(table_get(entry, list_rec::item))->changed) return true;
        return false;
    }
    // What has changed stays so up to the next row that is shown: a group that has ended begins anew, also
    // where its section has put that row into it.
    void compare_with_row() {
        for (watched_item& watched : items)
            if (sel_cmp_field(selection, watched.item, watched.value.data())) watched.changed = true;
    }
    void begin_row() {
        groups_done.clear();
        for (watched_item& watched : items) watched.changed = false;
    }
    void keep_values() {
        for (watched_item& watched : items) {
            if (!watched.changed) continue;
            std::memcpy(watched.value.data(), sel_item_value(watched.item), watched.value.size());
        }
    }
    walk_stop run_next_section(op_link statements) {
        for (const sel_object* const object : selection->objects) leave_other_record(*object->info);
        return run_section(keeper, statements);
    }
    walk_stop run_groups(op_link group, bool all) {
        walk_stop result = walk_ended;
        for (; group != 0; group = table_get(group, sel_group_rec::next)) {
            if (!all && !is_changed(group)) continue;
            if (std::ranges::find(groups_done, group) != groups_done.end()) continue;
            groups_done.push_back(group);
            if (result == walk_ended) result = run_next_section(table_get(group, sel_group_rec::statements));
            // Also where a CONTINUE has left out the section: the next group has its own totals.
            if (const op_link aggregates = table_get(group, sel_group_rec::aggregates))
                sel_reset_aggr(selection, aggregates);
        }
        return result;
    }
    void keep_record() {
        if (!selection->has(sel_rowid_mode)) return;
        sel_object& object = *selection->objects.front();
        const std::uint8_t* const record = object.cursor.record();
        shown = object.row_record;
        shown_record.assign(record, record + object.info->layout.record_size);
    }
    // The row that no section has seen stays nobody's.
    void free_row_ahead() {
        const sel_object& object = *selection->objects.front();
        if (object.loop.place == running_loop::here) release_previous_lock(*object.info);
    }
    // The sections behind a group, while the file has moved on already. When the loop ends with them,
    // the object may stand on another record than the fields show.
    walk_stop end_groups(op_link after, bool all) {
        sel_flag_nocurr(selection);
        const walk_stop result = run_groups(after, all);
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
    if (!first && (before | after) != 0) loop.compare_with_row();
    for (std::size_t done = 0; !first && after != 0;) {
        const walk_stop result = loop.end_groups(after, false);
        const loop_step step = step_after(result);
        if (step != loop_step::go_on && step != loop_step::next_record) return result;
        if (done == loop.groups_done.size()) break;
        done = loop.groups_done.size();
        if (!sel_renew_row(loop.selection, loop.shown, loop.shown_record)) return walk_ended;
        loop.compare_with_row();
    }
    if (after != 0) loop.keep_record();
    sel_hold_row(loop.selection);
    if ((before | after) != 0) loop.keeper.show_records(sel_row_records(loop.selection));
    loop.keeper.show_row([&] { sel_mv_fields(loop.selection); });
    loop.add_up(after, false);
    loop.keep_values();
    walk_stop result = loop.run_groups(before, first);
    loop.begin_row();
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
    row_loop loop(select);
    if (!loop.selection) return backed_out;  // of its sort
    const bool has_sections = (detail | before | after) != 0;
    for (const sel_object* const object : loop.selection->objects)
        if (has_sections && object->whole_record && keep_typed_values(typed, *object->info)) break;
    loop.watch(before);
    loop.watch(after);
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
    const walk_stop result = loop.end_groups(after, true);
    typed.put_back();
    return step_after(result) == loop_step::leave ? result : walk_ended;
}
