// What each mode does when it is chosen.
#include "curses/curses.h"
#include "display/display.h"
#include "runtime/screens/lists/find.h"
#include "runtime/screens/lists/paging.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/steps/steps.h"
#include "runtime/select/select.h"

static int only_if_it_ends_screen(int result) {
    return result == op_exit || result == op_break ? result : 0;
}

static int enter_records(op_link routine, int flags, mode_run how) {
    withdraw_quick_links();
    scr->line_after_entry = is_page_empty() ? review_occurs(routine) - 1 : scr->review_line;
    move_rows_to_foot(routine);
    conf_esc = 0;
    int entries = 0, result = 0;
    do {
        result = proc_modes(routine, flags);
        if (result == 0) ++entries;
    } while (must_backout == 0 && ((result == 0 && !how.once) || result == op_continue_entry));
    if (entries > 0) escape = entries == 1 && result == 0 ? conf_esc : 0;
    // A cancelled step has backed out by itself; any other leaves the screen on the new record's line.
    const bool ended_once = how.once && entries > 0;
    if ((ended_once && (how.back_out || has_review(routine) || scr->modes.size() > 1)) ||
        (result == op_continue && has_review(routine)))
        back_out(routine, flags, false, false);
    return result;
}

// STAY-IN-CORRECT
static bool corrects_every_row(op_link routine, int flags) {
    return (table_get(routine, screen_rec::s_flags) & screen_rec::stay_in_correct) &&
           primary_object(routine) && has_all(flags, mode_rec::correct | mode_rec::current);
}

static int run_on_following_rows(op_link routine, int flags) {
    for (;;) {
        if (!(scr->flags & frame_gap_closed)) {
            const row_step step = get_next_row(routine);
            show_step(routine, step, true);
            if (step != new_row) return backed_out;
        }
        scr->flags &= ~frame_gap_closed;
        if (const int result = proc_modes(routine, flags)) return result;
    }
}

// FIND-FOR-CURRENCY: the user names each record before the mode works on it.
static int run_on_found_rows(op_link routine, int flags) {
    conf_esc = 0;
    int runs = 0, result = 0, found = 0;
    while (result == 0 && (found = find(routine)) >= 0) {
        if (found == 0) continue;
        show_found_rows(routine);
        result = proc_modes(routine, flags);
        ++runs;
        if (corrects_every_row(routine, flags)) break;
    }
    // A form stays empty until the next key is asked for, but a list shows its rows again.
    if (found < 0 && has_review(routine) && scr->selection) show_page(routine, scr->review_line);
    escape = runs == 1 && result == 0 ? conf_esc : 0;
    return runs == 0 ? backed_out : result;
}

static int run_on_record(op_link routine, int flags, op_link start_field) {
    escape = 0;
    const bool finds_first = (table_get(routine, screen_rec::s_flags) & screen_rec::find_for_currency) &&
                             (flags & mode_rec::current) && primary_object(routine);
    const int result =
        finds_first ? run_on_found_rows(routine, flags) : proc_modes(routine, flags, start_field);
    return result == 0 && corrects_every_row(routine, flags) ? run_on_following_rows(routine, flags) : result;
}

void find_and_show(op_link routine) {
    const int found = find(routine);
    if (found == 1) show_found_rows(routine);
    if (found == find_cancelled_on_row)
        return_to_current_row(routine, *primary_object(routine), mode_rec::find);
    scr->flags &= ~frame_to_find;
}

static row_step step_row(op_link routine, bool down) {
    return down ? get_next_row(routine) : get_prev_row(routine);
}

int step_and_show(op_link routine, bool down) {
    const int stop = show_step(routine, step_row(routine, down), down);
    if (stop == 0) return 0;
    scr->flags &= ~frame_filling;
    if (step_row(routine, !down) != no_row) show_row(routine);
    return stop;
}

static int run_action(op_link routine, int flags, mode_run how) {
    switch (flags & (input_modes | mode_rec::find | mode_rec::moves)) {
        case mode_rec::entry: return enter_records(routine, flags, how);
        case mode_rec::find: find_and_show(routine); return 0;
        case mode_rec::next_record: return step_and_show(routine, true);
        case mode_rec::previous_record: return step_and_show(routine, false);
        case mode_rec::next_scr: return turn_page(routine, true);
        case mode_rec::prev_scr: return turn_page(routine, false);
        default: return run_on_record(routine, flags, how.start_field);
    }
}

int run_mode(op_link routine, int mode_flags, mode_run how) {
    if (only_enters(mode_flags) && (mode_flags & mode_rec::once)) how.once = true;
    const int result = only_if_it_ends_screen(run_action(routine, mode_flags, how));
    if (result == 0 && !how.once && (scr->flags & frame_resort)) sel_ask_re_sort();
    return result;
}

// --- the mouse in the review area ---

static bool mouse_is_in_window() {
    return x_mouse_col >= scr->window->col && x_mouse_col < scr->window->col + scr->window->width;
}

int review_click(op_link routine) {
    const int top = row_of_review_line(routine, 0), row = x_mouse_row + 1;
    if (row < top || row >= row_of_review_line(routine, review_occurs(routine)) || !mouse_is_in_window())
        return 0;
    const int distance = (row - top) / (row_of_review_line(routine, 1) - top) - scr->review_line;
    if (distance == 0 || !scr->selection) return 0;
    const bool down = distance > 0;
    const scoped_value mode(scr->mode);
    arrowoff(routine);
    scr->flags |= frame_filling;
    mode_np(down ? mode_rec::next_scr : mode_rec::prev_scr, true);
    int stop = 0;
    for (int left = std::abs(distance); left > 0 && stop == 0; --left) {
        if (left == 1) mode_np(down ? mode_rec::next_record : mode_rec::previous_record, true);
        const int line = scr->review_line;
        stop = step_and_show(routine, down);
        if (scr->review_line == line) break;
    }
    scr->flags &= ~frame_filling;
    if (sel_status(scr->selection) == sel_on_row) arrowon(routine);
    return only_if_it_ends_screen(stop);
}

bool review_row_click(op_link routine) {
    return x_mouse_row + 1 == row_of_review_line(routine, scr->review_line) && mouse_is_in_window() &&
           (scr->mode_flags() & mode_rec::current);
}
