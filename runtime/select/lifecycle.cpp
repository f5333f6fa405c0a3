// Selects from their start to their finish. A statement that runs again and again, as a look-up in a loop
// does, is built and planned once.
#include <memory>
#include <utility>

#include "dbaccess/scroll_log.h"
#include "runtime/select/engine.h"

select_hooks sel_hooks;
// Not an owner: `end_select` sets it to the newest select left in `active`, or to null.
sel_state* curr_sh = nullptr;

using select_list = std::vector<std::unique_ptr<sel_state>>;
// The lists hold pointers, so a `sel_state*` that was given out stays good while entries around it
// come and go.
static select_list active;   // the newest last
static select_list planned;  // finished, and waiting for their statement's next start

// What one reading leaves behind. `restart` clears these and keeps the others, such as
// `sel_sort_required`, which `prepare` sets once for the plan.
constexpr std::uint32_t reading_flags = sel_reverse | sel_restart_wanted | sel_log_reset | sel_key_start |
                                        sel_inexact | sel_past_end | sel_before_first | sel_position_lost;

static bool claims_object(const sel_state& select) {
    return select.has(sel_of_screen) && select.has(sel_rowid_mode);
}

// The pointer is moved out before the erasure, which would otherwise destroy the select. Iterators
// from `entry` on are invalid afterwards.
static std::unique_ptr<sel_state> take_out(select_list& list, select_list::iterator entry) {
    std::unique_ptr<sel_state> select = std::move(*entry);
    list.erase(entry);
    return select;
}

// --- the finish

// Unless the program has been left on a row, or has moved the object itself, it is where it was before.
static void leave_object(sel_object& object) {
    object_info& info = *object.info;
    end_loop(info, object.loop);
    object.lookup.forget();  // a plan that is kept needs no records
    // Emptied here, so that a kept plan doesn't carry an old place into its next run. Selects of a
    // screen have noted none.
    auto left = std::exchange(object.left, std::nullopt);
    if (!left) return;
    if (info.selection != 0 && (info.o_flags & ob_no_current))
        give_back_place(info, std::move(*left), false);
    else
        forget_noted_place(info, *left);
}

// Takes a select out of `active` and undoes what its start did to the objects. The pointer is
// compared before it is followed, so ending a select that isn't in the list does nothing. The
// caller gets the ownership: dropping the result frees the select, while `sel_finish_keeping_plan`
// may store it.
static std::unique_ptr<sel_state> end_select(sel_state* select) {
    // Searched anew for each use, because finishing the branch may erase an entry and so
    // invalidate an earlier iterator.
    const auto entry = [&] { return std::ranges::find(active, select, &std::unique_ptr<sel_state>::get); };
    if (entry() == active.end()) return nullptr;
    sel_finish(std::exchange(select->branch, nullptr));
    // A kept plan has owner 0 until its files are open, so a start that fails there doesn't give
    // up a claim that it hasn't made.
    if (claims_object(*select) && select->owner != 0) {
        object_info& object = *first_object(*select).info;
        object.o_flags |= ob_scroll_stale;
        // The flag belongs to the select that claimed the object first, which may still be
        // running.
        if (!select->has(sel_second_claim)) object.o_flags &= ~ob_in_select;
    }
    for (sel_object* const object : select->objects) leave_object(*object);
    select->sorted.remove();
    select->ungrouped.remove();
    select->rows_beside_group.clear();
    if (select->scroll) close_scroll_log(std::exchange(select->scroll, nullptr));
    std::unique_ptr<sel_state> ended = take_out(active, entry());
    curr_sh = active.empty() ? nullptr : active.back().get();
    return ended;
}

void sel_finish(sel_state* select) {
    if (select) end_select(select);
}

void sel_finish_keeping_plan(sel_state* select) {
    std::unique_ptr<sel_state> ended = end_select(select);
    if (ended && ended->plan_can_be_kept) planned.push_back(std::move(ended));
}

static bool is_of_current_program(const std::unique_ptr<sel_state>& select) {
    return select->program == db_current;
}

void sel_finish_all() {
    while (sel_any_active()) end_select(std::ranges::find_if(active, is_of_current_program)->get());
    // Kept plans of this program go too; those of other programs stay.
    std::erase_if(planned, is_of_current_program);
}

bool sel_any_active() {
    return std::ranges::any_of(active, is_of_current_program);
}

sel_state* select_of_owner(std::int32_t owner) {
    // A planned select starts with owner 0 again, so a search for 0 could find one that owns
    // nothing yet.
    if (owner == 0) return nullptr;
    const auto found = std::ranges::find(active, owner, &sel_state::owner);
    return found == active.end() ? nullptr : found->get();
}

void sel_close_sorts() {
    for (const auto& select : active)
        if (is_of_current_program(select)) select->sorted.close();
}

// --- the start

static void prepare(sel_state& select, std::span<const sel_sort_field> sort_fields,
                    select_hooks::plan_detail detail) {
    sel_build(select, sort_fields);
    if (select.has(sel_union))
        select.read_order_delivered = select.order.empty();
    else
        sel_plan(select, detail);
    // The wanted order must be the beginning of the order read: (a) fits (a, b), since the
    // mismatch comes with `order` used up, but (a, b) doesn't fit (a).
    const bool in_order = std::ranges::mismatch(select.order, select.read_order).in1 == select.order.end();
    // Repeated rows need the sort as well, unless the index already takes care of them.
    const bool repeats = select.has(sel_distinct) && !select.has(sel_index_distinct);
    if (!select.read_order_delivered || !in_order || repeats) select.flags |= sel_sort_required;
    if (detail != select_hooks::no_plan && select.has(sel_sort_required))
        sel_hooks.plan_line("Sort required");
    sel_alloc_rows(select);
}

static void begin_loop(const sel_state& select, sel_object& object) {
    running_loop& loop = object.loop;
    begin_loop(*object.info, loop);
    // The owner must be known by now, so `sel_open_objects` numbers the select before it begins
    // the loops.
    loop.selection = select.owner;
    loop.index = static_cast<std::int16_t>(object.index);
    for (const sel_item* const item : object.items)
        loop.deciding.push_back({item->field.offset, static_cast<std::uint16_t>(item->field.width())});
}

// The files are opened in a pass of their own, so that a failure returns before places, loops or
// claims are touched.
static int sel_open_objects(sel_state& select, bool quiet) {
    static std::uint32_t starts = 0;
    for (sel_object* const object : select.objects) {
        object_info& info = *object->info;
        const std::uint32_t flags =
            info.o_flags & (open_exclusive | open_read_only | open_local | open_temporary | open_in_trans);
        if (info.o_fd < 0 && open_file_ex(info, std::nullopt, flags, object->field_list, quiet) < 0)
            return -1;
        info.o_flags &= ~ob_scroll_stale;
    }
    // The top bit keeps the number different from 0, which means no owner. The first start gets
    // 0x80000001, negative as a signed number.
    select.owner = static_cast<std::int32_t>(++starts | 1u << 31);
    for (sel_object* const object : select.objects) {
        if (select.has(sel_of_screen)) {
            leave_loop(*object->info);
        } else {
            // Noted before the loop begins to move the object, so that `leave_object` can give the
            // place back.
            object->left = note_place(*object->info);
            begin_loop(select, *object);
        }
        object->info->selection = select.owner;
    }
    if (!claims_object(select)) return 0;
    object_info& claimed = *first_object(select).info;
    // Must be tested before the flag is set below, or each claim would look like a second one.
    if (claimed.o_flags & ob_in_select) select.flags |= sel_second_claim;
    claimed.o_flags |= ob_in_select;
    return 0;
}

static sel_state* take_planned(std::uint32_t record) {
    const auto entry = std::ranges::find_if(planned, [&](const auto& select) {
        return select->select == record && select->program == db_current;
    });
    if (entry == planned.end()) return nullptr;
    // The plan leaves `planned` while it runs, so the same statement started inside its own loop
    // can't get this state a second time.
    sel_state* const select = active.emplace_back(take_out(planned, entry)).get();
    // Left over from the last run, this would keep `end_select` from releasing a claim that is the
    // first this time.
    select->flags &= ~sel_second_claim;
    select->owner = 0;
    for (sel_aggr& aggregate : select->aggregates) aggregate.value.clear();
    return select;
}

static int restart(sel_state* select, bool rebuild, bool reverse, bool quiet) {
    select->flags =
        (select->flags & ~reading_flags) | sel_no_row_yet | (reverse ? std::uint32_t{sel_reverse} : 0);
    if (select->scroll) close_scroll_log(std::exchange(select->scroll, nullptr));
    select->rewritten = {};
    begin_reading(*select);
    if (!select->has(sel_union)) {
        for (sel_object* const object : select->objects) {
            object->cursor.open(*object->info, object->index, object->field_list, sel_hooks.serve_signals);
            object->lookup = {};
        }
        // Comes after the cursors are opened, since opening one drops the limits of its last
        // reading.
        evaluate_conditions(*select);
    }
    if (select->has(sel_sort_required) || (rebuild && select->has(sel_sort_built)))
        if (sel_build_sort(*select, quiet) != 0) return -1;
    if (select->has(sel_sort_built))
        select->sorted.position(reverse ? mode_last : mode_first, select->row);
    else if (select->has(sel_of_screen) &&
             (select->has(sel_union | sel_grouped) || !select->aggregates.empty()))
        select->scroll =
            open_scroll_log(select->has(sel_rowid_mode) ? 2 * rowid_length : select->sort_length);
    return 0;
}

int sel_restart(sel_state* select, bool rebuild, bool reverse, bool quiet) {
    // Without a rebuild, the host values taken earlier stay in force.
    if (rebuild) take_host_values(*select);
    return restart(select, rebuild, reverse, quiet);
}

sel_state* sel_start(std::uint32_t record, std::span<const sel_sort_field> sort_fields, bool quiet,
                     const host_values* given) {
    const std::uint32_t flags = db_current->table->get(record, select_rec::flags);
    const auto detail = flags & sel_union ? select_hooks::no_plan : sel_hooks.plan_begin();
    // A plan that is to be shown, or that has sort fields from the caller, is built afresh and
    // isn't kept.
    const bool as_before = detail == select_hooks::no_plan && sort_fields.empty();
    // Ends the select if a step fails. The memory belongs to `active`, so `reset` goes through
    // `sel_finish`, and `release` leaves the select running for the caller to finish.
    std::unique_ptr<sel_state, decltype(&sel_finish)> select(as_before ? take_planned(record) : nullptr,
                                                             sel_finish);
    if (!select) {
        // Entered in `active` before it is prepared, because `end_select` ends nothing that isn't
        // listed there.
        select.reset(active.emplace_back(std::make_unique<sel_state>()).get());
        select->program = db_current;
        select->select = record;
        select->flags = flags;
        select->plan_can_be_kept = as_before;
        prepare(*select, sort_fields, detail);
    }
    find_field_places(*select);
    if (!select->has(sel_union) && sel_open_objects(*select, quiet) != 0) select.reset();
    // The values must be in place before `restart` evaluates the conditions.
    if (select) take_host_values(*select, given);
    if (select && restart(select.get(), true, false, quiet) != 0) select.reset();
    if (detail != select_hooks::no_plan) sel_hooks.plan_end();
    return select.release();
}

// --- aggregates

static sel_aggr* aggregate_in(sel_state& select, std::uint32_t record) {
    if (select.program != db_current) return nullptr;
    const std::size_t number = table_of(select).get(record, sel_aggr_rec::number);
    // Another select may have an aggregate with the same number, so the record must agree as well.
    const bool is_own = number < select.aggregates.size() && select.aggregates[number].record == record;
    return is_own ? &select.aggregates[number] : nullptr;
}

// A section may have run other selects before it asks for its total.
sel_aggr* find_aggregate(std::uint32_t record) {
    sel_aggr* found = curr_sh ? aggregate_in(*curr_sh, record) : nullptr;
    // Goes from the newest to the oldest, so if a statement is running twice and `curr_sh` is
    // neither, the later run answers.
    for (auto select = active.rbegin(); !found && select != active.rend(); ++select)
        found = aggregate_in(**select, record);
    return found;
}
