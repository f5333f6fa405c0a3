// Puts a screen right after a step: back on its record after a cancel, and its review area in step with the
// file after a change. Both redraw as little as they can, so that the user keeps his place.
#include <algorithm>
#include <span>
#include <utility>

#include "dbaccess/record_layer.h"
#include "dbaccess/scroll_log.h"
#include "display/expected_message.h"
#include "runtime/field_addressing.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/entry/accept_desc.h"
#include "runtime/screens/lists/list_ends.h"
#include "runtime/screens/lists/paging.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/lists/screen_rows.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/file_work.h"
#include "runtime/screens/steps/step_record.h"
#include "runtime/screens/steps/steps.h"
#include "runtime/statements/statements.h"

// The record goes back into the fields, if it is one of the screen's rows.
static void put_back(object_info& object, const std::vector<std::uint8_t>& record) {
    if (!record.empty() && sel_qualifies(scr->selection, record.data())) put_into_fields(object, record);
}

// An object has no current record after an insert, so the selection goes there by its key, and among rows of
// equal keys to the new one.
static bool return_by_key(op_link routine, object_info& object, const std::vector<std::uint8_t>& record,
                          scroll_log* outdated) {
    sel_state* const select = scr->selection;
    reset_scroll_log(outdated, false);
    put_back(object, record);
    if ((object.o_flags & ob_was_insert) && sel_find(select) == 0) return true;
    // A key only counts for a fetch in the selection's reading order, which may have been turned round.
    select->flags &= ~(sel_no_row_yet | sel_reverse | sel_inexact);
    if (runs_bottom_to_top(routine)) select->flags |= sel_reverse;
    sel_position(select);
    object.rowid = sel_rowid(select);
    // The key counts only for a fetch in the selection's own direction, which may be upwards on the screen.
    const bool upwards = runs_bottom_to_top(routine) != select->has(sel_reverse);
    return (upwards ? get_prev_row(routine) : get_next_row(routine)) != no_row;
}

// Goes where the user has begun to enter records, or to copy one, when the new one isn't among the rows.
static void leave_unlisted_entry(object_info& object, int mode_flags) {
    const step_record* const copying = mode_flags & mode_rec::duplicate ? step_about(object) : nullptr;
    if (!copying && !only_enters(mode_flags)) return;
    const seen_record before = copying             ? copying->begun
                               : scr->before_entry ? scr->before_entry->row
                                                   : seen_record();
    if (before.place.object != &object || rowid_is_null(before.place.rowid) ||
        before.place.rowid == record_place_of(object).rowid)
        return;
    const std::vector<std::uint8_t> entered = as_last_seen(object);
    if (entered.empty() || sel_has_record(scr->selection, entered) ||
        !return_to(before.place, before.values, false))
        return;
    put_into_fields(object, {altrec.begin(), altrec.begin() + object.layout.record_size});
    sel_find_again(scr->selection);
}

void return_to_current_row(op_link routine, object_info& object, int mode_flags) {
    sel_state* const select = scr->selection;
    leave_unlisted_entry(object, mode_flags);
    const bool moved = select->has(sel_rowid_mode) && object.rowid != sel_rowid(select);
    if ((scr->flags & frame_resort) && sel_ask_re_sort()) return;
    const std::vector<std::uint8_t> last_seen = as_last_seen(object);
    bool found = reread_row(routine, false) && !is_replaced(object, last_seen);
    if (found)
        sel_reset_log(table_get(routine, screen_rec::s_primary), select);
    else
        found = return_by_key(routine, object, last_seen, moved ? select->scroll : nullptr);

    const scoped_value mode(scr->mode, nullptr);  // what is shown now isn't being entered
    if (has_review(routine))
        show_page(routine, only_enters(mode_flags) ? scr->line_after_entry : scr->review_line);
    else if (found || step_prev(routine) != no_row)
        show_row(routine);
    else
        clr_data(routine, 1);
}

void show_where_led(op_link routine) {
    if (!scr->selection) return;
    object_info& object = *primary_object(routine);
    if (has_review(routine) || (object.o_flags & ob_was_insert))
        return_to_current_row(routine, object, 0);
    else
        show_current_record(routine);
}

// The rows are as they are in the file.
static void mark_current_row(op_link routine) {
    if (has_review(routine)) has_current_row(routine) ? arrowon(routine) : arrowoff(routine);
    ref_rev = 0;
}

// --- after a roll-back

void return_after_roll_back(op_link routine) {
    object_info* const object = primary_object(routine);
    step_record* const step = object ? step_about(*object) : nullptr;
    if (!step || !scr->selection || !has_no_record(*object) ||
        step->begun.place.roll_backs == object->roll_backs)
        return;
    step->is_undone = true;
    if (rowid_is_null(step->begun.place.rowid)) return;  // an entry in an empty file
    const seen_record& begun = step->begun;
    const bool is_there = return_to(begun.place, begun.values, false);
    if (scr->selection->has(sel_no_row_yet)) {  // selected anew: `redraw_rows` looks for the record
        if (is_there) put_into_fields(*object, {altrec.data(), altrec.data() + object->layout.record_size});
        return;
    }
    if (is_there && sel_return_undone(table_get(routine, screen_rec::s_primary), scr->selection)) {
        sel_find(scr->selection);
        return;
    }
    sel_lose_record(scr->selection);
    if (begun.values.empty()) return;
    put_back(*object, begun.values);
    pos_file(*object, 0, std::vector(begun.values).data());
    object->known = begun.values;  // the next one takes its place
}

static bool is_undone(op_link routine) {
    const object_info* const object = primary_object(routine);
    const step_record* const step = object ? step_about(*object) : nullptr;
    return step && step->is_undone;
}

bool show_after_roll_back(op_link routine, int mode_flags) {
    return_after_roll_back(routine);
    if (!is_undone(routine)) return false;
    if (only_enters(mode_flags)) {
        scr->flags &= ~frame_stored;
        if (has_review(routine)) return false;  // the line is free again
    }
    if (scr->selection->has(sel_no_row_yet)) return false;
    if (has_review(routine) && has_current_row(routine) && !ref_rev)
        show_row(routine);  // no other line has changed
    else
        return_to_current_row(routine, *primary_object(routine), mode_flags);
    mark_current_row(routine);
    return true;
}

// ---

bool go_to_copy(op_link routine, int mode_flags) {
    object_info* const object = primary_object(routine);
    const bool has_tried = object && scr->selection &&
                           has_all(mode_flags, mode_rec::duplicate | mode_rec::process) &&
                           (has_no_record(*object) || (scr->flags & frame_stored));
    if (!has_tried) return false;
    return_to_current_row(routine, *object, mode_flags);
    mark_current_row(routine);
    return true;
}

// --- without a record

static bool has_found_fields() {
    return scr->before_entry && scr->before_entry->was_without_row;
}

static bool is_for_new_record() {
    return scr->own_modes.size() == 1;
}

static std::shared_ptr<found_before_entry> found_without_row(const object_info& object) {
    return std::make_shared<found_before_entry>(true, image_of_fields(object));
}

std::shared_ptr<found_before_entry> found_at_call(op_link routine) {
    const object_info* const object = primary_object(routine);
    if (!object || !is_for_new_record() || !only_enters(scr->own_modes.front().flags)) return {};
    return found_without_row(*object);
}

std::shared_ptr<found_before_entry> found_at_entry(op_link routine) {
    object_info* const object = primary_object(routine);
    if (!object || !scr->selection) return {};
    if (has_current_row(routine))
        return std::make_shared<found_before_entry>(false, record_image(), seen_now(*object));
    if (has_found_fields()) return std::exchange(scr->before_entry, {});
    return found_without_row(*object);
}

void put_back_fields_found(op_link routine) {
    if (has_found_fields() && (is_for_new_record() || !has_current_row(routine)))
        put_back(*primary_object(routine), scr->before_entry->fields);
}

// Where they send the user back to a field, he goes on with what he has entered, not with what they have
// read.
static walk_stop keep_entered(const std::function<walk_stop()>& statements) {
    if (!scr->selection) return statements();
    const row_fields fields = sel_row_fields(scr->selection);
    row_keeper keeper;
    keeper.start(fields);
    const walk_stop stop = statements();
    if (is_input_operation(stop.code())) keeper.put_back();
    return stop;
}

walk_stop run_not_confirmed(op_link routine, const std::function<walk_stop()>& statements) {
    if (!has_found_fields()) return keep_entered(statements);
    object_info& object = *primary_object(routine);
    const std::vector<std::uint8_t> before = image_of_fields(object).values;
    const walk_stop stop = keep_entered(statements);
    const record_image entered = image_of_fields(object), assigned{entered.values};
    put_back(object, scr->before_entry->fields);
    for (const object_field& field : object.layout.fields) {
        const auto of = [&](const auto& values) {
            return std::span(values).subspan(field.offset, field.width());
        };
        if (!std::ranges::equal(of(before), of(entered.values)))
            put_back_part(object, assigned, field.offset, field.width());
    }
    scr->before_entry->fields = image_of_fields(object);
    put_back(object, entered);
    return stop;
}

// ---

walk_stop back_out(op_link routine, int mode_flags, bool with_confirm, bool changed, bool may_go_on) {
    walk_stop stop;
    if (with_confirm) {
        const scoped_value cancelled(escape);  // whatever NOT-CONFIRMED calls
        proc_unlock(routine, mode_flags, true);
        iserrno = 0;  // no change has failed
        if (const op_link confirm = confirm_of(routine))
            stop = run_not_confirmed(routine, [&] {
                return proc_group(routine, table_get(confirm, confirm_rec::not_confirmed), mode_flags);
            });
        const bool ends_entry = stop.code() == op_continue_entry && !changed;  // else nothing would
        if (!may_go_on || ends_entry || stop == backed_out) stop = walk_ended;
        mode_trigger(trigger_not_confirmed);
    }
    object_info* const object = primary_object(routine);
    if (!object) return stop;
    if (has_all(mode_flags, mode_rec::correct | mode_rec::process) && changed &&
        !(table_get(routine, screen_rec::s_flags) & screen_rec::stay_in_correct)) {
        const scoped_value expected(message_is_expected, true);  // by who has cancelled it
        message_str(text_of(runtime_text::not_updated));
    }
    if (stop != walk_ended) return stop;
    step_record* const step = step_about(*object);
    const bool is_led = step && follow_program(*step, mode_flags);
    if (show_after_roll_back(routine, mode_flags) || go_to_copy(routine, mode_flags) || !scr->selection)
        return stop;
    if (is_led) {
        if (has_found_fields()) scr->before_entry->was_without_row = false;
        show_where_led(routine);
    } else if (has_found_fields() && is_for_new_record()) {
        clr_data(routine, 1);
    } else if (!(mode_flags & mode_rec::correct) ||
               (!(mode_flags & mode_rec::process) && has_current_row(routine))) {
        return_to_current_row(routine, *object, mode_flags);
    }
    return stop;
}

// An updated record may no longer be one that the screen selects. The next row is the one behind its old
// place, which another look at the record would lose.
static bool has_left_rows(op_link routine, object_info& object) {
    if (!scr->selection || !scr->selection->has(sel_rowid_mode)) return false;
    const std::vector<std::uint8_t> stored = as_stored(object);
    if (stored.empty() || sel_qualifies(scr->selection, stored.data()))
        return !reread_row(routine, false) && iserrno == ISERR_NOT_FOUND;
    sel_lose_record(scr->selection);
    return true;
}

void follow_record(op_link routine) {
    object_info* const object = primary_object(routine);
    const bool was_updated = object && (object->o_flags & ob_updated) && !has_no_record(*object);
    if (!was_updated || !scr->selection || !scr->selection->has(sel_rowid_mode) ||
        (table_get(routine, screen_rec::s_flags) & screen_rec::stay_in_correct))
        return;
    const bool may_be_elsewhere = sel_may_have_moved(scr->selection) && !has_left_rows(routine, *object);
    if (may_be_elsewhere && has_current_row(routine)) sel_find_again(scr->selection);
}

// --- the review area ---

// What has happened to the screen's object; sets `ref_rev` when that is more than one line can show.
static std::uint32_t changes_of(op_link routine, const object_info& object) {
    if (object.o_flags & ob_scroll_stale) {
        ref_rev = 1;
        sel_reset_log(table_get(routine, screen_rec::s_primary), scr->selection);
    }
    if ((object.o_flags & ob_moved) == ob_moved || (object.o_fd < 0 && (object.o_flags & ob_all_keys)))
        ref_rev = 1;
    return object.o_flags & ob_any_change;
}

void redraw_rows(op_link routine) {
    const bool asked = std::exchange(ref_rev, 0) != 0;
    if (!scr->selection) return;
    const bool selected_anew = scr->selection->has(sel_no_row_yet);
    if (!selected_anew && !has_review(routine)) {
        if (has_current_row(routine)) show_current_record(routine);
        return;
    }
    const bool found = !asked || sel_find_again(scr->selection) == 0;
    if (!found && selected_anew)
        pos_at_start(routine, false);
    else if (has_review(routine))
        show_page(routine, scr->review_line);
    else
        show_row(routine);
}

// The lines below move up, so that little is left to be drawn.
static void close_gap(op_link routine) {
    scroll_up(routine, true);
    const row_step step = get_a_rec(routine);
    if (step == no_row) get_prev_row(routine);
    if (step == new_row) scr->flags |= frame_gap_closed;
    show_page(routine, scr->review_line);
}

// The row that a line of the page shows becomes the current one.
static bool go_to_line(object_info& object, int line) {
    const std::optional<row_id> shown = record_on_line(line);
    if (!shown) return false;
    isrowid = *shown;
    if (set_rowid(object, 0, true) != 0 || reread(object, 0) != 0) return false;
    copyout(object);
    return sel_find(scr->selection) == 0;
}

// STAY-IN-CORRECT goes on with the next row on the page, also where the corrected one now stands elsewhere.
static bool leave_moved_row(op_link routine, object_info& object, int mode_flags) {
    if (!(table_get(routine, screen_rec::s_flags) & screen_rec::stay_in_correct) ||
        !has_all(mode_flags, mode_rec::correct | mode_rec::current))
        return false;
    const int line = scr->review_line;
    if (go_to_line(object, line + 1))
        scr->flags |= frame_gap_closed;
    else if (go_to_line(object, line - 1))
        set_review_line(line - 1);  // the run steps on from there
    else
        return false;
    show_page(routine, scr->review_line);
    return true;
}

// The new record is there, or its line is free for the next one.
static bool close_entry_line(op_link routine) {
    if (scr->flags & frame_stored) {
        scr->line_after_entry = scr->review_line;
        return true;
    }
    clr_rev(routine, scr->review_line, scr->review_line);
    arrowoff(routine);
    ref_rev = 0;
    return false;
}

// A mode has changed the key along which the list reads: that goes on from the new place. Sorted lists tell
// it by `ob_moved`.
static bool has_moved_in_index(const object_info& object) {
    const sel_state* const select = scr->selection;
    return (object.o_flags & ob_updated) && !has_no_record(object) && select && select->has(sel_rowid_mode) &&
           !select->has(sel_sort_built) && sel_may_have_moved(select);
}

void fin_review(op_link routine, int mode_flags) {
    scr->flags &= ~frame_gap_closed;
    if (only_enters(mode_flags) && !close_entry_line(routine)) return;
    object_info* const object = primary_object(routine);
    if (!object && !(scr->selection && ref_rev)) {
        if (shows_old_row()) show_row(routine);
        return;
    }
    const bool has_moved = object && has_moved_in_index(*object);
    const std::uint32_t changes = object ? changes_of(routine, *object) : 0;
    if (ref_rev || (changes & ob_moved)) {
        if (only_enters(mode_flags))
            show_row(routine);
        else if (!(changes & ob_moved) || !leave_moved_row(routine, *object, mode_flags))
            redraw_rows(routine);
    } else if ((changes & ob_updated) && has_left_rows(routine, *object)) {
        close_gap(routine);
    } else if ((changes & ob_updated) && !(mode_flags & mode_rec::correct)) {
        ref_rev = has_moved;
        has_moved ? redraw_rows(routine) : void(show_row(routine));
    } else if ((changes & ob_inserted) && !(mode_flags & mode_rec::entry)) {
        return_to_current_row(routine, *object, mode_flags);
    } else if (changes & ob_deleted) {
        close_gap(routine);
    } else if (changes & ob_updated) {
        show_row(routine);
    }
    mark_current_row(routine);
}
