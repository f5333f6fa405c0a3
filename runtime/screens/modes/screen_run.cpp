// A screen from its first row to its AFTER section.
#include <algorithm>
#include <optional>
#include <span>
#include <vector>

#include "dbaccess/record_layer.h"
#include "lib/values/stored_values.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/entry/accept_desc.h"
#include "runtime/screens/grids/grid_requests.h"
#include "runtime/screens/help/quick_links.h"
#include "runtime/screens/lists/find.h"
#include "runtime/screens/lists/paging.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/lists/screen_rows.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/step_record.h"
#include "runtime/screens/steps/steps.h"

// The headings of the columns that FIND asks for show the order of the rows.
static void mark_sorted_columns(op_link routine) {
    for (const auto operation :
         table_list(prg->table, table_get(routine, screen_rec::s_detail), op_record::next)) {
        if (table_get(operation, op_record::code) != op_accept) continue;
        const accept_desc input = get_acc(operation, false);
        if (is_fixed_key_part(input) || !in_rev_area(input.row)) continue;
        const int order = keyfield(input.field(), input.get(accept_rec::when));
        if (order == 0) continue;
        const int column = static_cast<int>(input.column) - scr->window->col - 1;
        if (di_field* const field = di_find_column(scr->window, grid_key(routine), column))
            di_col_sort_order(field, runs_bottom_to_top(routine) ? -order : order);
    }
}

// False when the user has cancelled its sort.
static bool start_selection(op_link routine) {
    const op_link select = table_get(routine, screen_rec::s_select);
    if (select == 0 || scr->selection) return true;
    if (column_sort_requested()) sel_set_col_sort();
    if (!scr->selection) scr->selection = sel_start(select);
    if (!scr->selection) return false;
    sel_set_pcs_col_filter();
    sel_set_col_filter();
    if (is_data_grid(routine) && (scr->flags & frame_can_find)) mark_sorted_columns(routine);
    return true;
}

// A screen in its caller's window shares the caller's buttons.
static bool has_ok_and_cancel(op_link routine) {
    if (!zorclient_mode || (table_get(routine, screen_rec::s_options) & screen_rec::no_ok_cancel) ||
        has_review(routine) || is_data_grid(routine) || scr->window->height <= 3)
        return false;
    if (!scr->caller || scr->caller->window != scr->window) return true;
    const di_field* const ok = find_field(scr->window, di_button_field, di_ok_button_key, -1, -1);
    return ok && !(ok->flags & di_fld_hidden);
}

static bool uses_mode_bar(int call_flags) {
    return scr->modes.size() > 1 && !(call_flags & do_flags::same);
}

// Of the mode with which the screen begins; none where the user chooses one.
static std::optional<int> first_mode_flags(int call_flags, op_link initial_mode) {
    const op_link mode = initial_mode ? table_get(initial_mode, list_rec::item) : 0;
    if (mode != 0) return table_get(mode, mode_rec::m_flags);
    if (initial_mode != 0 || uses_mode_bar(call_flags)) return {};
    return scr->modes.front().flags;
}

static bool starts_at_key(op_link routine) {
    return scr->selection && (table_get(routine, screen_rec::s_flags) & screen_rec::start_on_current_record);
}

static bool is_empty(const object_info& object, const object_field& field) {
    std::vector<std::uint8_t> empty(field.width());
    set_null_val(empty.data(), field.desc, field.type, field.occurs);
    return std::ranges::equal(empty, std::span(object.record() + field.offset, empty.size()));
}

// The parts of the key up to the last one that has a value.
static int given_key_parts(const object_info& object) {
    int given = 0, place = 0;
    for (const sel_item* const item : scr->selection->order) {
        ++place;
        const bool is_own = item->object && item->object->info == &object;
        if (!is_own || !is_empty(object, item->field)) given = place;
    }
    return given;
}

static bool have_one_key(const object_info& object, const std::uint8_t* a, const std::uint8_t* b) {
    return std::ranges::all_of(scr->selection->order, [&](const sel_item* item) {
        const std::size_t at = item->field.offset;
        return !item->object || item->object->info != &object ||
               std::equal(a + at, a + at + item->field.width(), b + at);
    });
}

// The second page of a record finds that also where the user has changed its key on the first one, unless the
// program has named or read another one for it. What it does to a key that the user has typed names none.
static void name_record_of_first_page(object_info& object) {
    const step_record* const step = running_step;
    if (!step || step->own.place.object != &object || step->own.values.empty() || is_led_away(*step)) return;
    const std::uint8_t *const typed = step->left.data(), *const own = step->own.values.data();
    if (!have_one_key(object, typed, own) || have_one_key(object, typed, object.record()))
        put_into_fields(object, step->own.values);
}

// The record of the same file at which a screen has called this one; null when there is none.
static const seen_record* record_around() {
    const auto is_here = [](const seen_record& seen) {
        return seen.place.object && std::ranges::any_of(scr->selection->objects, [&](const sel_object* own) {
                   return file_identity(*seen.place.object) == file_identity(*own->info);
               });
    };
    for (const step_record* step = running_step; step; step = step->outer) {
        if (is_here(step->own)) return &step->own;
        for (const joined_record& joined : step->joined)
            if (is_here(joined.seen)) return &joined.seen;
    }
    return nullptr;
}

static bool is_in_first_key(const object_info& object, const sel_item* item) {
    const auto& key = object.layout.keys.front().parts;
    return std::ranges::count(key, item->field.field, &object_key_part::field) > 0;
}

// Whether the program has named no place in the screen's order: its fields still hold there what was read.
// The record may have got another place since.
static bool has_order_as_read(object_info& object) {
    const seen_record* const around = record_around();
    const std::vector<std::uint8_t> read = around ? around->values : as_last_seen(object);
    for (const sel_item* const item : scr->selection->order) {
        if (is_in_first_key(object, item)) continue;
        const int at = item->field.offset, end = at + item->field.width();
        const bool was_read = end <= std::ssize(read);
        if (was_read ? !std::equal(&read[at], read.data() + end, object.record() + at)
                     : !is_empty(object, item->field))
            return false;
    }
    return true;
}

// In another order, a field that somebody has changed since, or that the program hasn't read, would name
// another record. So would the order alone where several have the same place in it.
static bool find_by_first_key(op_link routine, object_info& object) {
    const auto& keys = object.layout.keys;
    if (scr->selection->objects.size() != 1 || keys.empty() || !(keys.front().flags & key_rec::unique))
        return false;
    const auto is_in_key = [&](const sel_item* item) { return is_in_first_key(object, item); };
    if (starts_at_key(routine) && std::ranges::all_of(scr->selection->order, is_in_key)) return false;
    const bool names_place = starts_at_key(routine) && !has_order_as_read(object);
    const auto is_given = [&](const object_key_part& part) {
        return !is_empty(object, field_in(object, part.field));
    };
    if (std::ranges::none_of(keys.front().parts, is_given)) return false;
    const auto size = static_cast<std::size_t>(object.layout.record_size);
    std::copy_n(object.record(), size, altrec.begin());
    if (open_lookup(object) != 0 || lookup(object, {.number = keys.front().number}) != 0) return false;
    const std::vector<std::uint8_t> record(altrec.begin(), altrec.begin() + size);
    if (!sel_qualifies(scr->selection, record.data())) return false;
    if (names_place && !have_one_key(object, record.data(), object.record())) return false;
    put_into_fields(object, record);
    return sel_find_key(scr->selection) == 0;
}

// Who only looks can be shown the next record where none has the key in the fields. A mode that works on a
// record takes none but that which the caller has named: not another one with the same name, either, while
// the fields hold the caller's own. Only a correction also starts at the first one with the parts of the key
// that are given: the user sees it before he changes anything. The second page of a record that names none
// has none.
static void go_to_named_record(op_link routine, int mode_flags, int call_flags) {
    object_info* const object = primary_object(routine);
    const bool has_one = object && !has_no_record(*object);
    if (has_one && (call_flags & do_flags::same) && !(mode_flags & mode_rec::duplicate))
        name_record_of_first_page(*object);
    if (object && !(call_flags & do_flags::same) && find_by_first_key(routine, *object)) return;
    const seen_record* const around = object ? record_around() : nullptr;
    const std::vector<std::uint8_t> of_caller = around ? around->values : std::vector<std::uint8_t>();
    const bool is_callers = !of_caller.empty() && same_key(*object, 1, object->record(), of_caller.data());
    const bool stands_there = has_one && (!is_callers || around->place.object == object);
    const int result = stands_there ? sel_find(scr->selection) : sel_find_key(scr->selection);
    if (is_callers && result == 0 && !same_key(*object, 1, object->record(), of_caller.data())) {
        put_into_fields(*object, of_caller);
        return sel_lose_record(scr->selection);
    }
    if (result == 0 || !object || !(mode_flags & mode_rec::correct)) return;
    const int given = given_key_parts(*object);
    if (given == 0 && (call_flags & do_flags::same)) return;
    if (given < std::ssize(scr->selection->order)) sel_find_key(scr->selection, given);
}

// A program can work off the rows of a form's SELECT, by one call after the other. Where a screen has called
// it at one of its records, that one is meant, as for a removal.
static bool works_off_rows(op_link routine, int mode_flags) {
    return !starts_at_key(routine) && !has_review(routine) && !(mode_flags & mode_rec::remove) &&
           !record_around();
}

// The user then begins on the mode bar.
static bool is_refused(op_link routine, op_link initial_mode) {
    const op_link mode = initial_mode ? table_get(initial_mode, list_rec::item) : 0;
    return mode != 0 && valid_mode(routine, entry_of_mode(mode)) != mode_usable;
}

static step_end proc_init_mode(op_link routine, op_link item, int call_flags) {
    const op_link record = table_get(item, list_rec::item);
    if (record == 0) return step_end::done;
    const int flags = table_get(record, mode_rec::m_flags);
    const bool keeps_place = scr->selection && !(flags & mode_rec::find);
    if (keeps_place)
        for (sel_object* object : scr->selection->objects) object->info->o_flags &= ~ob_moved;
    step_end result = step_end::done;
    {
        const only_mode mode(record);
        result = run_mode(routine, flags, {.once = (call_flags & do_flags::once) != 0, .back_out = true});
    }
    const auto has_moved = [](const sel_object* object) { return object->info->o_flags & ob_moved; };
    if (keeps_place && scr->selection && std::ranges::any_of(scr->selection->objects, has_moved))
        sel_find(scr->selection);
    return result;
}

// Behind an empty key there is nothing in descending order. Who has given none sees the first row.
static bool get_first_without_key(op_link routine) {
    const object_info* const object = primary_object(routine);
    if (!object || sel_status(scr->selection) != sel_behind_rows || given_key_parts(*object) != 0)
        return false;
    sel_restart(scr->selection, false);
    return get_a_rec(routine) != no_row;
}

static void show_first_row(op_link routine, bool may_be_next) {
    if (!scr->selection || has_current_row(routine) ||
        (may_be_next && (get_a_rec(routine) != no_row || get_first_without_key(routine))))
        show_row(routine);
}

// What the user has stored may be none of the list's rows any more. This then stands on a neighbour, which is
// nothing to the caller. Behind a removal the object may stand where it was: nothing was read then.
static void leave_to_caller(const seen_record& stored) {
    object_info* const object = stored.place.object;
    if (!object || !scr->selection || rowid_is_null(stored.place.rowid) ||
        object->count.deletes != stored.place.used.deletes || object->roll_backs != stored.place.roll_backs ||
        record_place_of(*object).rowid == stored.place.rowid || is_still_at(stored.place, false) ||
        !return_to(stored.place, stored.values, false))
        return;
    put_into_fields(*object, {altrec.begin(), altrec.begin() + object->layout.record_size});
}

static step_end run_modes(op_link routine, int call_flags, bool fill) {
    if (uses_mode_bar(call_flags)) return get_mode(routine, fill);
    scr->mode = &scr->modes.front();
    const int flags = scr->mode->flags;
    const step_end result =
        run_mode(routine, flags, {.once = !only_enters(flags) || (call_flags & do_flags::once)});
    if (result == step_end::done) leave_to_caller(last_step.record);
    return result;
}

// Where the record doesn't allow the only mode, the user sees it all the same.
static bool is_only_shown(op_link routine) {
    const mode_entry& mode = scr->modes.front();
    if (finds_record_first(routine, mode.flags) || !has_current_row(routine) ||
        (scr->flags & frame_in_callers_mode) || mode_condition_holds(mode))
        return false;
    show_row(routine);
    if (scr->caller && scr->window != scr->caller->window) press_return(scr->window);
    return true;
}

static step_end run_detail(op_link routine, int call_flags, op_link initial_mode) {
    if (has_review(routine)) clr_rev(routine, 0, review_occurs(routine) - 1);
    if (!start_selection(routine)) return step_end::done;
    if (has_ok_and_cancel(routine)) scr->flags |= frame_has_buttons;
    const std::optional<int> first_mode = first_mode_flags(call_flags, initial_mode);
    const bool needs_named_record = scr->selection && first_mode && needs_record(*first_mode);
    bool may_be_next = !needs_named_record;
    if (needs_named_record) {
        may_be_next = works_off_rows(routine, *first_mode);
        go_to_named_record(routine, *first_mode, call_flags);
        if (may_be_next && !has_current_row(routine)) sel_restart(scr->selection, false);
        if (initial_mode == 0 && is_only_shown(routine)) return step_end::done;
    } else if (starts_at_key(routine) && !first_mode) {
        object_info* const object = primary_object(routine);
        if (!object || !find_by_first_key(routine, *object)) sel_find(scr->selection);
    }
    if (is_refused(routine, initial_mode)) initial_mode = 0;
    if (initial_mode != 0) {
        const step_end result = proc_init_mode(routine, initial_mode, call_flags);
        if (result != step_end::done) return result;
    } else if (!has_review(routine) && !only_enters(first_mode.value_or(0))) {
        show_first_row(routine, may_be_next);
    }
    if (scr->selection) quick_links_lookup(scr->selection, links_of_file);
    return run_modes(routine, call_flags, initial_mode == 0);
}

static bool after_section_runs_back(op_link routine) {
    scr->flags &= ~frame_review_line;
    const scoped_value line(scr->review_line, 0);
    return after_section_goes_back(routine);
}

// Whatever the section has read, the user comes back to his record.
static bool goes_back_to_detail(op_link routine) {
    object_info* const object = primary_object(routine);
    step_record at_end{.outer = running_step, .frame = scr};
    if (object) note_start_of_step(at_end, *object);
    keep_fields(at_end);
    if (!after_section_runs_back(routine)) return false;
    scr->flags |= frame_review_line;
    const scoped_value ended(running_step, &at_end);
    if (!show_after_roll_back(routine, 0) && scr->selection && follow_program(at_end, 0))
        show_where_led(routine);
    return true;
}

void proc_screen(op_link routine, int call_flags, op_link initial_mode) {
    const scoped_value of_caller(ref_rev, 0);
    const scoped_value<ended_step> step_of_caller(last_step, {});
    scr->flags |= frame_review_line;
    have_pending_key = 0;
    step_end result = run_detail(routine, call_flags, initial_mode);
    while (result != step_end::by_exit && goes_back_to_detail(routine))
        result = run_modes(routine, call_flags, false);
    scr->flags &= ~frame_review_line;
    have_pending_key = 0;
}
