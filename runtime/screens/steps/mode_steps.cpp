// One step of a screen in one mode: takes the record, walks the fields, confirms, and does the file work.
#include <optional>

#include "display/character/character.h"
#include "runtime/field_addressing.h"
#include "runtime/functions/functions.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/entry/confirmation.h"
#include "runtime/screens/entry/field_entry.h"
#include "runtime/screens/entry/step_progress.h"
#include "runtime/screens/lists/paging.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/lists/screen_rows.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/showing/record_fields.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/file_work.h"
#include "runtime/screens/steps/forms.h"
#include "runtime/screens/steps/step_record.h"
#include "runtime/screens/steps/steps.h"
#include "runtime/statements/statements.h"

namespace {

// The functions that act on a stop give the next one; `backed_out` from them means that the step is undone.
struct mode_step {
    op_link routine;
    int flags;
    object_info* object;
    op_link confirm;  // the operation
    step_progress* of_page = nullptr;
    bool met_input = false;
    bool going_back = false, clicked = false;  // for the next field
    // Of the DETAIL's fields with their statements, and of the question. The answer's draw what is to stay.
    std::uint32_t input_drawing = 0;
    step_progress own_progress{};
    step_progress& progress = of_page ? *of_page : own_progress;
    step_record record{.outer = running_step, .frame = scr, .mode_flags = flags, .progress = &progress};
    std::optional<std::uint32_t> held_at = {};  // `inputs_taken` when the user was last sent back

    int kind() const { return flags & input_modes; }
    int entry_mode() const {
        if (is_form(routine) || !(flags & mode_rec::entry)) return free_movement;
        return flags & mode_rec::correct ? entry_over_record : new_entry;
    }
    bool takes_record() const { return object && ::takes_record(flags); }
};

}  // namespace

// NOT-CONFIRMED can send the user back to a field, but doesn't hold him there: who then enters nothing, or
// leaves all screens, gets away. Nor does it lead him over fields of a new record that he hasn't entered yet.
static walk_stop cancel(mode_step& step, bool with_confirm) {
    const bool may_go_on = must_backout == 0 && step.held_at != inputs_taken;
    const op_link reached = scr->field;
    const walk_stop resumed =
        back_out(step.routine, step.flags, with_confirm, step.record.changed, may_go_on);
    step.held_at = inputs_taken;
    if (resumed == walk_ended) return backed_out;
    const bool leaps = step.entry_mode() == new_entry && reached != 0 && is_input_operation(resumed.code()) &&
                       resumed.operation() > reached;
    if (!leaps) return resumed;
    re_enter = 0;
    return walk_stop(reached);
}

// --- before the walk ---

static void make_room_for_entry(op_link routine) {
    if (has_review(routine)) open_bottom_line(routine);
    if (is_form(routine))
        show_row(routine);
    else
        clr_data(routine, 1);
}

static void note_start(mode_step& step) {
    if (!step.object) return;
    step.object->o_flags &= ~ob_any_change;
    note_start_of_step(step.record, *step.object);
}

// On a terminal that is too small for the screen.
static bool is_record_out_of_sight(op_link routine) {
    bool has_fields = false;
    for (const auto operation :
         table_list(prg->table, table_get(routine, screen_rec::s_detail), op_record::next)) {
        if (table_get(operation, op_record::code) != op_accept) continue;
        const accept_desc input = get_acc(operation, false);
        if (input.has(accept_rec::suppress)) continue;
        const window_place place = in_window(input.row, input.column);
        if (is_in_sight(scr->window, static_cast<int>(place.row), static_cast<int>(place.column)))
            return false;
        has_fields = true;
    }
    return has_fields;
}

// A page works on the record that the first one has read, with what that has made of it.
static bool reads_record_again(const mode_step& step) {
    const bool is_at_record = needs_record(step.flags) && !only_enters(step.flags);
    return step.takes_record() || (is_at_record && !(scr->flags & frame_in_callers_mode));
}

// The user has chosen the mode for what stood on the screen.
static bool read_record_again(mode_step& step) {
    if (!step.object) return take_joined_row(step.routine, step.flags);
    const record_image found = image_of_fields(*step.object);
    if (!take_record(step.routine, step.flags)) return false;
    if (step.takes_record() || found.values != image_of_fields(*step.object).values) show_row(step.routine);
    note_start(step);  // as it is now, with its lock
    return true;
}

static bool is_still_offered() {
    if (!scr->mode || (scr->flags & frame_in_callers_mode) || mode_condition_holds(*scr->mode)) return true;
    disp_beep();
    return false;
}

static bool prepare(mode_step& step) {
    scr->flags &= ~frame_stored;
    if (needs_record(step.flags) && !has_current_row(step.routine)) {
        message_str(text_of(runtime_text::no_current_record));
        return false;
    }
    if (has_all(step.flags, mode_rec::remove | mode_rec::process) && is_record_out_of_sight(step.routine)) {
        message("This terminal is too small to show the record");
        return false;
    }
    note_start(step);
    step.progress.forget_changed();
    if (only_enters(step.flags)) {
        if (step.object && (step.flags & mode_rec::process)) init_ob_rec(step.routine, *step.object);
        if (is_form(step.routine)) preset_form_defaults(step.routine, step.progress);
    }
    if (reads_record_again(step) && !(read_record_again(step) && is_still_offered())) return false;
    if (is_form(step.routine) && (step.flags & mode_rec::correct))
        note_form_values(step.routine, step.progress);
    if (only_enters(step.flags)) make_room_for_entry(step.routine);
    if (step.kind() == 0) keep_fields(step.record);
    scr->flags &= ~(frame_finishing | frame_ok | frame_by_mouse);
    scr->field = 0;
    sub_screen = 0;
    return true;
}

static auto operations_from(walk_stop stop) {
    return table_list(prg->table, stop.operation(), op_record::next);
}

static walk_stop go_to_field(mode_step& step, walk_stop stop, op_link field) {
    for (const auto operation : operations_from(stop)) {
        const walk_stop at(operation);
        if (!is_input_operation(at.code()) || table_get(operation, op_stored_operands::record) != field)
            continue;
        step.clicked = true;
        scr->flags |= frame_by_mouse;
        return at;
    }
    return stop;
}

static bool has_enterable_field(walk_stop stop) {
    for (const auto operation : operations_from(stop)) {
        const op_code code = walk_stop(operation).code();
        if (code == op_confirm) break;
        if (!is_input_operation(code)) continue;
        const accept_desc input = get_acc(operation, false);
        if (!input.has(never_entered) && condition_holds(input.get(accept_rec::when))) return true;
    }
    return false;
}

// POSITION-ON-OK: a correction starts on the button.
static walk_stop start_on_ok(mode_step& step, walk_stop stop) {
    if (!has_enterable_field(stop)) return stop;
    const walk_stop chosen = ok_cancel_step(true, &step.clicked);
    if (chosen == backed_out) {
        back_out(step.routine, step.flags, true, false);
        return backed_out;
    }
    if (chosen) return chosen;
    scr->flags |= frame_ok;
    return walk_stop(step.confirm);
}

static walk_stop run_detail(const mode_step& step, op_link from) {
    const scoped_value drawing(di_drawing_for, step.progress.drawing);
    return step.progress.run(from, [&] { return proc_behind(scr->field, from); });
}

static bool has_input(op_link statements) {
    for (const auto operation : table_list(prg->table, statements, op_record::next))
        if (is_input_operation(table_get(operation, op_record::code))) return true;
    return false;
}

// What the DETAIL has shown of the record behind its first field isn't shown again before the question, or
// for who leaps over it: a CLEAR in front leaves it there.
static walk_stop run_to_first_field(const mode_step& step, op_link detail) {
    const bool in_sight = !only_enters(step.flags) && !has_review(step.routine) && has_input(detail);
    if (in_sight) scr->flags |= frame_in_sight;
    const walk_stop stop = run_detail(step, detail);
    scr->flags &= ~frame_in_sight;
    return stop;
}

static walk_stop first_stop(mode_step& step, op_link start_field) {
    step.progress.drawing = new_drawing();
    step.input_drawing = new_drawing();
    const op_link start = table_get(step.routine, screen_rec::s_detail);
    if (step.of_page && !is_form(step.routine)) step.progress.begin_again();
    walk_stop stop = run_to_first_field(step, start);
    if (is_form(step.routine) && only_enters(step.flags)) renew_form_defaults(step.routine, step.progress);
    step.progress.note_end(start, stop);
    if (stop == backed_out && (stop = cancel(step, true)) == backed_out) return stop;
    const bool at_input = is_input_operation(stop.code());
    if (at_input && start_field != 0 && step.entry_mode() == free_movement)
        stop = go_to_field(step, stop, start_field);
    if (step.kind() == 0 || !(scr->flags & frame_has_buttons)) return stop;
    show_ok_cancel(ok_cancel_show);
    const bool on_ok = table_get(step.routine, screen_rec::s_options) & screen_rec::position_on_ok;
    if (on_ok && step.kind() == mode_rec::correct && step.confirm != 0 && start_field == 0 && at_input)
        return start_on_ok(step, stop);
    return stop;
}

// --- the walk ---

// Cancelled where the lock is still held and NOT-CONFIRMED has no say.
static walk_stop abandon(mode_step& step) {
    proc_unlock(step.routine, step.flags, true);
    return cancel(step, false);
}

static walk_stop run_statements(mode_step& step, op_link from) {
    const walk_stop stop = run_detail(step, from);
    step.progress.note_end(from, stop);
    return stop == backed_out ? abandon(step) : stop;
}

static walk_stop take_fields(mode_step& step, walk_stop stop) {
    const scoped_value drawing(di_drawing_for, step.input_drawing);
    const bool going_back = std::exchange(step.going_back, false);
    const bool out_of_loop = std::exchange(step.progress.is_going_back, false);
    return proc_entry(step.routine, stop, step.entry_mode(),
                      {.changed = &step.record.changed,
                       .going_back = going_back || out_of_loop,
                       .redisplay = std::exchange(step.clicked, false),
                       .progress = &step.progress});
}

// A further page whose call has SUB-SCREEN takes the whole record with it.
bool stays_in_entry(op_link routine) {
    const step_record* step = running_step;
    const object_info* object = primary_object(routine);
    bool changed = step->changed;
    while (!object && step->outer && step->outer->page_call && step->outer->frame == step->frame->caller &&
           (get(step->outer->page_call, op_do_operands::flags) & do_flags::sub_screen)) {
        step = step->outer;
        object = step->own.place.object;
        changed = changed || step->changed;
    }
    const bool loses_input =
        changed && object && has_all(step->mode_flags, mode_rec::entry | mode_rec::process);
    return loses_input && scr->field != 0 && !conf_backout();
}

static walk_stop enter_fields(mode_step& step, walk_stop stop) {
    step.met_input = true;
    if (step.kind() == 0) return walk_stop(step.confirm);
    note_found_fields(step.record);
    const walk_stop next = take_fields(step, stop);
    note_left_fields();  // as their VALIDATIONS have made them
    if (next != backed_out) return run_statements(step, next.operation());
    return stays_in_entry(step.routine) ? walk_stop(scr->field) : cancel(step, true);
}

static walk_stop confirm(mode_step& step) {
    step.met_input = true;
    step.record.owes_mode = false;  // the answer decides
    const walk_stop next = proc_confirm(confirm_of(step.routine), step.routine, step.flags, step.clicked,
                                        &step.progress, step.input_drawing);
    if (next == backed_out) return abandon(step);
    step.going_back = next.at_operation();
    step.held_at = inputs_taken;
    return next;
}

static walk_stop behind_last_statement(mode_step& step) {
    // What is stored isn't undone by a screen that was called afterwards.
    if (std::exchange(sub_screen, 0) && !(scr->flags & frame_stored)) return cancel(step, true);
    if (step.confirm != 0) return walk_ended;
    const leave_answer leaving = leaves_step(step.flags);
    if (leaving == leave_answer::leaves) {
        escape = 1;  // for the first page, too
        return cancel(step, true);
    }
    if (leaving == leave_answer::stays && scr->field != 0) {  // the second page has ended all the same
        re_enter = re_enter_optional;
        return walk_stop(scr->field);
    }
    if (step.kind() != 0) {
        const walk_stop back = last_checks(step.routine, step.clicked, &step.progress);
        step.going_back = back.at_operation();
        if (std::exchange(sub_screen, 0)) return cancel(step, true);
        if (back != walk_ended) return back == backed_out ? cancel(step, true) : back;
    }
    if (proc_file(step.routine, step.flags)) {
        mode_trigger(trigger_confirmed);
        return walk_ended;
    }
    proc_unlock(step.routine, step.flags, true);
    escape = 1;  // the caller learns of it, as behind a CONFIRM
    return declined;
}

// What the DETAIL shows beside its fields may follow from what was typed, and a screen that was called into
// the window has shown a record of its own there. What the fields' VALIDATIONS have shown stays.
static void show_corrected(const mode_step& step, bool is_renewed) {
    const bool is_corrected = is_renewed || has_all(step.flags, mode_rec::correct | mode_rec::process) ||
                              (step.object ? (step.object->o_flags & ob_updated) != 0  // by the program
                                           : shows_old_row()) ||
                              (step.input_drawing != 0 && last_drawing() != step.input_drawing);
    if (!is_corrected || (step.flags & (mode_rec::duplicate | mode_rec::entry)) ||
        !(scr->flags & frame_stored) || !has_current_row(step.routine))
        return;
    const scoped_value drawing(di_drawing_for, step.input_drawing);
    show_row(step.routine);
}

// What the BEFORE of the CONFIRM has set goes with a No, as in a correction.
static void show_stored(const mode_step& step) {
    if (step.kind() != 0 || !scr->selection || !has_current_row(step.routine)) return;
    const scoped_value<int> kept_iserrno(iserrno);
    if (current_row_into_fields(step.routine)) show_row(step.routine);
}

static step_end finish(mode_step& step, bool was_declined) {
    const bool is_led = follow_program(step.record, step.flags);
    const bool is_renewed = !is_led && step.kind() == 0 && take_stored_by_others(step.record);
    last_step.record = step.record.own;
    if (!show_after_roll_back(step.routine, step.flags) && !go_to_copy(step.routine, step.flags)) {
        if (was_declined && !is_led) show_stored(step);
        if (has_review(step.routine)) {
            if (is_renewed && !(step.object->o_flags & ob_any_change)) show_row(step.routine);
            fin_review(step.routine, step.flags);
        } else if (is_led) {
            show_where_led(step.routine);
        } else {
            follow_record(step.routine);
            show_corrected(step, is_renewed);
        }
    }
    if (!was_declined) escape = 0;
    conf_esc = escape;
    return step.met_input ? step_end::done : step_end::cancelled;
}

// Who stays on the screen sees what is stored. Where an entry leads back to, `enter_records` shows. Who
// leaves it takes along the record that the program has read for the caller.
static step_end leave_by(mode_step& step, op_code code) {
    if (step.record.owes_mode && code != op_back_to_detail) perform_mode();
    const bool stays = code != op_break && code != op_exit;
    const bool is_led = stays ? follow_program(step.record, step.flags) : is_led_away(step.record);
    if (is_led && !stays && !has_all(step.flags, mode_rec::correct | mode_rec::process))
        note_shown_record(*step.object);
    proc_unlock(step.routine, step.flags, stays && !(scr->flags & frame_stored));
    if (!stays || show_after_roll_back(step.routine, step.flags)) return end_by(code);
    if (has_review(step.routine)) {
        if (code != op_back_to_detail && scr->mode) fin_review(step.routine, step.flags);
    } else if (is_led && !only_enters(step.flags)) {
        show_where_led(step.routine);
    }
    return end_by(code);
}

static step_end walk(mode_step& step, walk_stop stop) {
    for (;;) {
        if (stop == backed_out) return step_end::cancelled;
        if (stop == walk_ended || stop == declined) {
            const bool was_declined = stop == declined;
            stop = behind_last_statement(step);
            if (stop == walk_ended || stop == declined) return finish(step, was_declined || stop == declined);
            continue;
        }
        reset_cbuf();
        switch (const op_code code = stop.code()) {
            case op_break:
            case op_continue:
            case op_exit:
            case op_continue_entry:
            case op_back_to_detail: return leave_by(step, code);
            case op_accept:
            case op_check_box:
            case op_radio_button: stop = enter_fields(step, stop); break;
            case op_option: stop = run_statements(step, table_get(stop.operation(), op_record::next)); break;
            case op_confirm: stop = confirm(step); break;
            default: stop = run_statements(step, stop.operation());
        }
    }
}

step_end run_between_steps(op_link routine, const std::function<walk_stop()>& statements) {
    mode_step step{routine, 0, primary_object(routine), 0};
    const scoped_value running(running_step, &step.record);
    note_start(step);
    scr->flags |= frame_stored;  // nothing of the user's waits for it
    keep_fields(step.record);
    const walk_stop stop = statements();
    return stop.at_operation() ? leave_by(step, stop.code()) : finish(step, false);
}

step_end proc_modes(op_link routine, int mode_flags, op_link start_field, step_progress* of_page) {
    mode_step step{routine, mode_flags, primary_object(routine), table_get(routine, screen_rec::s_confirm),
                   of_page};
    step.progress.is_new_record = only_enters(mode_flags);
    step.progress.went_on.clear();
    const scoped_value running(running_step, &step.record);
    if (only_enters(mode_flags))
        take_refused_pages(step.record);
    else
        last_step.record = {};
    const step_end result = prepare(step) ? walk(step, first_stop(step, start_field)) : step_end::cancelled;
    if (only_enters(mode_flags) && !(scr->flags & frame_stored)) note_refused_pages(step.record);
    if (step.takes_record() && (step.object->lock_state & (lock_record | lock_application)))
        unlock(*step.object);
    have_pending_key = 0;  // the key that has finished this record must not finish the next one unseen
    return result;
}
