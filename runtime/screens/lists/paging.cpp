#include "runtime/screens/lists/paging.h"

#include <algorithm>

#include "display/client/client_styles.h"
#include "runtime/screens/lists/list_ends.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/lists/screen_rows.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/show.h"

int show_row(op_link routine) {
    return show(routine, table_get(routine, screen_rec::s_detail));
}

void show_rows(op_link routine) {
    if (!has_review(routine))
        show_row(routine);
    else if (runs_bottom_to_top(routine))
        prev_screen(routine, true, true);
    else
        next_screen(routine, true, true);
}

void withdraw_quick_links() {
    constexpr std::uint32_t offered = di_win_quick_links | di_win_has_quick_links;
    if (scr->window->style & offered) update_window(scr->window, di_upd_clear_bits, offered);
}

void open_bottom_line(op_link routine) {
    arrowoff(routine);
    scroll_up(routine, false);
    set_review_line(review_occurs(routine) - 1);
}

static sel_direction fetch_direction(op_link routine, bool down) {
    return down != runs_bottom_to_top(routine) ? sel_next : sel_previous;
}

// True when the user then wants the list from its start.
static bool report_end_of_rows(bool down) {
    down ? at_end() : at_start();
    return scr->selection->has(sel_restart_wanted);
}

// --- one row ---

// Where the selection stands as the screen has it: "before the rows" is above them.
static int place_on_screen(op_link routine) {
    const int place = sel_status(scr->selection);
    return runs_bottom_to_top(routine) && place != sel_no_row ? -place : place;
}

static void move_review_line(op_link routine, bool down) {
    const int line = scr->review_line + (down ? 1 : -1), last = review_occurs(routine) - 1;
    if (line > last) scroll_up(routine, false);
    if (line < 0) scroll_dn(routine);
    set_review_line(std::clamp(line, 0, last));
}

static row_step step(op_link routine, bool down, bool report_end) {
    const int place = place_on_screen(routine);
    if (!scr_fetch(fetch_direction(routine, down))) {
        if (report_end && report_end_of_rows(down)) {
            pos_at_start(routine, false);
            return has_current_row(routine) ? same_row : no_row;
        }
        if (place == sel_on_row && scr_fetch(fetch_direction(routine, !down))) return same_row;
        arrowoff(routine);
        return no_row;
    }
    if (has_review(routine)) {
        arrowoff(routine);
        // From beyond an end, or downwards from a row that is gone, the line already is the new row's.
        if (down ? place >= sel_on_row : place <= sel_on_row) move_review_line(routine, down);
    }
    return new_row;
}

row_step step_next(op_link routine, bool report_end) {
    return step(routine, true, report_end);
}
row_step step_prev(op_link routine) {
    return step(routine, false, true);
}

row_step get_a_rec(op_link routine) {
    return scr->selection ? step_next(routine, false) : no_row;
}
row_step get_next_row(op_link routine) {
    return scr->selection ? step_next(routine, true) : same_row;
}
row_step get_prev_row(op_link routine) {
    return scr->selection ? step_prev(routine) : no_row;
}

// --- pages ---

// Passes over a page without showing it, and returns how many rows it has.
static int skip_rows(op_link routine, bool down, bool from_current) {
    int rows = from_current && has_current_row(routine) ? 1 : 0;
    while (rows < review_occurs(routine) && scr_fetch(fetch_direction(routine, down))) ++rows;
    return rows;
}

static void clear_lines(op_link routine, int first, int last) {
    if (first <= last) clr_rev(routine, first, last);
}

// Programs see the paging mode while they show a row, and only the last one shows what lies outside the
// review area.
static void use_row_mode(bool down) {
    mode_np(down ? mode_rec::next_record : mode_rec::previous_record, true);
}

struct filling {
    bool complete = false;
    int stop = 0;  // of the last row shown
};

// Leaves the review line beyond the last row that it has shown.
static filling show_page(op_link routine, bool down, bool from_current, int count) {
    for (int row = 0; row < count; ++row) {
        if (!(row == 0 && from_current ? current_row_into_fields(routine)
                                       : scr_fetch(fetch_direction(routine, down))))
            return {};
        if (row == count - 1) use_row_mode(down);
        const int stop = show_row(routine);
        set_review_line(scr->review_line + (down ? 1 : -1));
        if (stop != 0) return {.stop = stop};
    }
    return {.complete = count > 0};
}

// The rows ran out, or one refused to be shown: the one before becomes current.
static void step_back(op_link routine, bool down) {
    if ((down ? step_prev(routine) : step_next(routine, false)) == no_row) return;
    use_row_mode(!down);
    show_row(routine);
}

// Shows `count` rows so that they end on the last line (`down`) or on the first. The one shown last is
// current.
static int fill(op_link routine, bool down, bool from_current, int count) {
    const int last = review_occurs(routine) - 1;
    const scoped_value mode(scr->mode);
    mode_np(down ? mode_rec::next_scr : mode_rec::prev_scr, true);
    arrowoff(routine);
    scr->flags |= frame_filling;
    set_review_line(down ? last + 1 - count : std::max(count - 1, 0));
    down ? clear_lines(routine, 0, scr->review_line - 1) : clear_lines(routine, scr->review_line + 1, last);

    const filling filled = show_page(routine, down, from_current && has_current_row(routine), count);
    down ? clear_lines(routine, scr->review_line, last) : clear_lines(routine, 0, scr->review_line);
    const bool restart = !filled.complete && report_end_of_rows(down);
    scr->flags &= ~frame_filling;
    if (restart) {
        scr->mode = mode.before;
        pos_at_start(routine, false);
        return 0;
    }
    const int room = filled.stop != 0 ? 1 : 0;  // for the step back, which mustn't scroll
    set_review_line(down ? std::max(scr->review_line - 1, room)
                         : std::min(scr->review_line + 1, last - room));
    filled.complete ? arrowon(routine) : step_back(routine, down);
    return filled.stop;
}

static int turn_page(op_link routine, bool down, bool from_current, bool redraw) {
    set_scroll_bar(scroll_bar_middle);
    if (!scr->selection) return -1;
    if (!redraw) return fill(routine, down, from_current, review_occurs(routine));
    return fill(routine, !down, true, skip_rows(routine, down, from_current));
}

int next_screen(op_link routine, bool from_current, bool redraw) {
    return turn_page(routine, true, from_current, redraw);
}
int prev_screen(op_link routine, bool from_current, bool redraw) {
    return turn_page(routine, false, from_current, redraw);
}
