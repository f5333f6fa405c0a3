// What each mode does when it is chosen.
#include "curses/curses.h"
#include "display/display.h"
#include "runtime/screens/entry/step_progress.h"
#include "runtime/screens/lists/find.h"
#include "runtime/screens/lists/paging.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/steps/step_record.h"
#include "runtime/screens/steps/steps.h"
#include "runtime/select/select.h"

// Carries out the mode that the user or the program has chosen. run_mode hands it to run_action,
// which enters records, finds, steps, turns the page or works on the current record; the work on
// the fields goes through proc_modes. With FIND-FOR-CURRENCY each record is looked up first, and
// with STAY-IN-CORRECT the work goes on to the rows that follow. Inside, results such as cancelled
// or by_continue steer these loops, but the caller sees only done, by_exit or by_break. The mouse
// functions at the end turn a click into the same single steps.
static step_end only_if_it_ends_screen(step_end result) {
    return result == step_end::by_exit || result == step_end::by_break ? result : step_end::done;
}

// On a form the user finds again what he has typed, also when it stands on a second page. On others, too, a
// field that is passed by then gives it back. One with a file has stored that, and begins with an empty
// record.
static step_end run_once(op_link routine, int flags, op_link start_field = 0) {
    // The routine counts as a further page only when the running step belongs to the frame that
    // called it and keeps its progress. Everything else takes the plain way through proc_modes.
    const bool is_page =
        is_page_of(running_step) && running_step->frame == scr->caller && running_step->progress;
    if (primary_object(routine) || !is_page) return proc_modes(routine, flags, start_field);
    further_page& page = running_step->progress->page_of(running_step->page_call);
    if (!only_enters(flags)) page.show();  // it was drawn while that was put aside
    const step_end result = proc_modes(routine, flags, start_field, &page.progress);
    page.note_values();
    if (result == step_end::cancelled)
        page.show();  // he has seen its fields empty that he didn't reach again
    return result;
}

static step_end enter_records(op_link routine, int flags, mode_run how) {
    const scoped_value found(scr->before_entry, found_at_entry(routine));
    withdraw_quick_links();
    // On an empty page this is the last line, counted from 0: with ten review lines, 9. It is
    // taken before the rows are moved to the foot.
    scr->line_after_entry = is_page_empty() ? review_occurs(routine) - 1 : scr->review_line;
    move_rows_to_foot(routine);
    conf_esc = 0;
    int entries = 0;
    step_end result = step_end::done;
    // A by_continue_entry asks for another round even when only one entry is wanted, and isn't
    // counted. With once set, by_continue_entry followed by done makes two rounds and one entry.
    do {
        result = how.once ? run_once(routine, flags) : proc_modes(routine, flags);
        if (result == step_end::done) ++entries;
    } while (must_backout == 0 &&
             ((result == step_end::done && !how.once) || result == step_end::by_continue_entry));
    // The key that ended the entry is passed on only after a single completed one. After several
    // it is cleared, and without an entry escape stays as it is.
    if (entries > 0) escape = entries == 1 && result == step_end::done ? conf_esc : 0;
    // A cancelled step has backed out by itself; any other leaves the screen on the new record's line.
    const bool ended_once = how.once && entries > 0;
    if ((ended_once && (how.back_out || has_review(routine) || scr->modes.size() > 1)) ||
        result == step_end::by_continue)
        back_out(routine, flags, false, false);
    // After an EXIT or BREAK the screen ends, so its fields aren't put back.
    if (result != step_end::by_exit && result != step_end::by_break) put_back_fields_found(routine);
    return result;
}

// STAY-IN-CORRECT
static bool corrects_every_row(op_link routine, int flags) {
    return (table_get(routine, screen_rec::s_flags) & screen_rec::stay_in_correct) &&
           primary_object(routine) && has_all(flags, mode_rec::correct | mode_rec::current) &&
           !(flags & mode_rec::duplicate);
}

// This never returns done: it ends with cancelled when there is no next row or showing it fails to
// go through, or with the first other result of proc_modes.
static step_end run_on_following_rows(op_link routine, int flags) {
    for (;;) {
        // With frame_gap_closed set, one step forward is left out and the work is done on the row
        // that is current. The flag is cleared below, so that the next round moves on again.
        if (!(scr->flags & frame_gap_closed)) {
            const row_step step = get_next_row(routine);
            show_step(routine, step, true);
            if (step != new_row) return step_end::cancelled;
        }
        scr->flags &= ~frame_gap_closed;
        if (const step_end result = proc_modes(routine, flags); result != step_end::done) return result;
    }
}

// The fields of the key are often closed in the mode itself.
template <class Result>
static Result in_mode_find(Result (*look)(op_link), op_link routine) {
    // The mode that was current comes back on return. Where the screen offers no find mode, the
    // quiet call changes nothing and the look is made in the mode itself.
    const scoped_value mode(scr->mode);
    mode_np(mode_rec::find, true);
    return look(routine);
}

// FIND-FOR-CURRENCY: the user names each record before the mode works on it. Where he can't, it works on the
// one that is shown.
static step_end run_on_found_rows(op_link routine, int flags) {
    conf_esc = 0;
    int runs = 0;
    step_end result = step_end::done;
    auto found = find_result::not_found;
    while (result == step_end::done && (found = in_mode_find(find, routine)) != find_result::cancelled) {
        // A key without a record only leads to the next question; the loop is left by cancelling
        // or by a result other than done.
        if (found == find_result::not_found) continue;
        show_found_rows(routine);
        result = proc_modes(routine, flags);
        ++runs;
        // The following rows are then the business of run_on_record, which needs the result done
        // for it.
        if (corrects_every_row(routine, flags)) break;
    }
    // A form stays empty until the next key is asked for, but a list shows its rows again.
    if (found == find_result::cancelled && has_review(routine) && scr->selection)
        show_page(routine, scr->review_line);
    escape = runs == 1 && result == step_end::done ? conf_esc : 0;
    // Having worked on no record counts as cancelled, so that run_on_record doesn't go on to the
    // following rows.
    return runs == 0 ? step_end::cancelled : result;
}

bool finds_record_first(op_link routine, int flags) {
    return (table_get(routine, screen_rec::s_flags) & screen_rec::find_for_currency) &&
           (flags & mode_rec::current) && primary_object(routine) && in_mode_find(asks_for_key, routine);
}

static step_end run_on_record(op_link routine, int flags, op_link start_field) {
    const step_end result = finds_record_first(routine, flags) ? run_on_found_rows(routine, flags)
                                                               : run_once(routine, flags, start_field);
    return result == step_end::done && corrects_every_row(routine, flags)
               ? run_on_following_rows(routine, flags)
               : result;
}

void find_and_show(op_link routine) {
    const find_result found = find(routine);
    if (found == find_result::found) show_found_rows(routine);
    if (found == find_result::cancelled_on_row)
        return_to_current_row(routine, *primary_object(routine), mode_rec::find);
    // Cleared whatever the outcome, also when nothing was found.
    scr->flags &= ~frame_to_find;
}

static row_step step_row(op_link routine, bool down) {
    return down ? get_next_row(routine) : get_prev_row(routine);
}

step_end step_and_show(op_link routine, bool down) {
    const step_end end = show_step(routine, step_row(routine, down), down);
    if (end == step_end::done) return end;
    // review_click may have set this flag for a whole run of steps. It is cleared before the old
    // row is shown again.
    scr->flags &= ~frame_filling;
    // The step back goes the opposite way, and its own outcome isn't reported: the caller gets the
    // reason why the first showing stopped.
    if (step_row(routine, !down) != no_row) show_row(routine);
    return end;
}

static step_end run_action(op_link routine, int flags, mode_run how) {
    // The masked flags must equal a case exactly. Any other combination, or none of them, is
    // treated as work on the current record.
    switch (flags & (input_modes | mode_rec::find | mode_rec::moves)) {
        case mode_rec::entry: return enter_records(routine, flags, how);
        case mode_rec::find: find_and_show(routine); return step_end::done;
        case mode_rec::next_record: return step_and_show(routine, true);
        case mode_rec::previous_record: return step_and_show(routine, false);
        case mode_rec::next_scr: return turn_page(routine, true);
        case mode_rec::prev_scr: return turn_page(routine, false);
        default: return run_on_record(routine, flags, how.start_field);
    }
}

step_end run_mode(op_link routine, int mode_flags, mode_run how) {
    // A mode's own once flag counts only if it does nothing but enter. It can add to the caller's
    // wish for a single run, not cancel it.
    if (only_enters(mode_flags) && (mode_flags & mode_rec::once)) how.once = true;
    escape = 0;
    const step_end result = only_if_it_ends_screen(run_action(routine, mode_flags, how));
    // The question about sorting again comes only after a mode that has run to its end and may be
    // repeated.
    if (result == step_end::done && !how.once && (scr->flags & frame_resort)) sel_ask_re_sort();
    return result;
}

// --- the mouse in the review area ---

static bool mouse_is_in_window() {
    // The right edge is exclusive: a window at column 10 with width 20 takes columns 10 to 29.
    return x_mouse_col >= scr->window->col && x_mouse_col < scr->window->col + scr->window->width;
}

step_end review_click(op_link routine) {
    const int top = row_of_review_line(routine, 0), row = x_mouse_row + 1;
    if (row < top || row >= row_of_review_line(routine, review_occurs(routine)) || !mouse_is_in_window())
        return step_end::done;
    // The divisor is the height of one review line. With top 5, a height of 2, a click on row 10
    // and review_line 1, this gives 5 / 2 = 2, less 1, so one step down; a negative distance means
    // up.
    const int distance = (row - top) / (row_of_review_line(routine, 1) - top) - scr->review_line;
    if (distance == 0 || !scr->selection) return step_end::done;
    const bool down = distance > 0;
    const scoped_value mode(scr->mode);
    arrowoff(routine);
    scr->flags |= frame_filling;
    mode_np(down ? mode_rec::next_scr : mode_rec::prev_scr, true);
    step_end end = step_end::done;
    for (int left = std::abs(distance); left > 0 && end == step_end::done; --left) {
        // Up to here the paging mode was current; the last step runs in the mode for a single row.
        // Both calls are quiet, as the screen may not offer these modes.
        if (left == 1) mode_np(down ? mode_rec::next_record : mode_rec::previous_record, true);
        const int line = scr->review_line;
        end = step_and_show(routine, down);
        // A step that leaves the line unchanged brings the clicked row no nearer, so going on
        // would be useless.
        if (scr->review_line == line) break;
    }
    scr->flags &= ~frame_filling;
    // The marker was taken away before the steps and returns only if they have ended on a row.
    if (sel_status(scr->selection) == sel_on_row) arrowon(routine);
    return only_if_it_ends_screen(end);
}

bool review_row_click(op_link routine) {
    return x_mouse_row + 1 == row_of_review_line(routine, scr->review_line) && mouse_is_in_window() &&
           (scr->mode_flags() & mode_rec::current);
}
