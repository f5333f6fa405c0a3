#include "runtime/screens/lists/paging.h"

#include <algorithm>

#include "display/client/client_styles.h"
#include "lib/scoped_value.h"
#include "runtime/screens/lists/list_ends.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/lists/screen_rows.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/step_record.h"
#include "runtime/screens/steps/steps.h"

step_end show_row(op_link routine) {
    note_row_on_line(routine);
    return show_detail(routine);
}

step_end show_detail(op_link routine) {
    const op_link detail = table_get(routine, screen_rec::s_detail);
    const bool is_record =
        only_enters(scr->mode_flags()) ? scr->flags & frame_stored : has_current_row(routine);
    if (!scr->selection || !is_record) return show(routine, detail);
    note_shown_row();
    // Behind a loop over its file the DETAIL goes on with this row.
    step_record showing{.outer = running_step};
    if (!scr->selection->objects.empty()) showing.own.place.object = scr->selection->objects.front()->info;
    const scoped_value running(running_step, &showing);
    row_stay stay(*scr->selection);
    const step_end end = show(routine, detail);
    stay.end();
    return end;
}

step_end show_step(op_link routine, row_step step, bool down) {
    const int line = scr->review_line, beyond = line + (down ? 1 : -1);
    if (step == new_row && has_review(routine) && is_page_empty()) return show_page(routine, line);
    // At an end, another row may have taken the place of the marked one.
    if (is_outdated(line, step != no_row) || (step == same_row && is_outdated(beyond, false)))
        return show_page(routine, line);
    return step == no_row ? step_end::done : show_row(routine);
}

void withdraw_quick_links() {
    constexpr std::uint32_t offered = di_win_quick_links | di_win_has_quick_links;
    if (scr->window->style & offered) update_window(scr->window, di_upd_clear_bits, offered);
}

void move_rows_to_foot(op_link routine) {
    if (is_data_grid(routine)) return;
    const auto last_used = std::ranges::find_if(scr->review_rows.rbegin(), scr->review_rows.rend(),
                                                [](const std::string& row) { return !row.empty(); });
    if (last_used == scr->review_rows.rend()) return;
    arrowoff(routine);
    for (auto free = last_used - scr->review_rows.rbegin(); free > 0; --free) scroll_dn(routine);
}

void open_bottom_line(op_link routine) {
    const int last = review_occurs(routine) - 1;
    arrowoff(routine);
    if (!is_line_free(last)) scroll_up(routine, false);
    set_review_line(last);
    note_new_row(routine);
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

static int last_line(op_link routine) {
    return review_occurs(routine) - 1;
}

// Moves up to `most` rows on without showing them, and stays on the last one that there is. `iserrno` then
// tells why.
static int pass_rows(op_link routine, bool down, int most) {
    for (int passed = 0; passed < most; ++passed) {
        if (scr_fetch(fetch_direction(routine, down))) continue;
        const scoped_value<int> kept_iserrno(iserrno);
        scr_fetch(fetch_direction(routine, !down));
        return passed;
    }
    return most;
}

static void clear_lines(op_link routine, int first, int last) {
    if (first <= last) clr_rev(routine, first, last);
}

// Programs see the paging mode while they show a row, and only the last one shows what lies outside the
// review area.
static void use_row_mode(bool down) {
    mode_np(down ? mode_rec::next_record : mode_rec::previous_record, true);
}

namespace {

struct filling {
    int shown = 0;
    step_end end = step_end::done;  // of the last row shown
    int reason = 0;                 // `iserrno` when the rows ran out
};

}  // namespace

// Leaves the review line beyond the last row that it has shown.
static filling show_lines(op_link routine, bool down, bool from_current, int count) {
    filling filled;
    while (filled.shown < count && filled.end == step_end::done) {
        const bool reads = filled.shown > 0 || !from_current;
        if (!(reads ? scr_fetch(fetch_direction(routine, down)) : current_row_into_fields(routine))) {
            filled.reason = iserrno;
            break;
        }
        if (++filled.shown == count) use_row_mode(down);
        filled.end = show_row(routine);
        set_review_line(scr->review_line + (down ? 1 : -1));
    }
    return filled;
}

// Shows up to `count` rows from `first_line` on, and empties all other lines. The last one shown is current,
// or the one before a row that refused to be shown. Who draws a short page anew wants neither.
static filling fill(op_link routine, bool down, bool from_current, int first_line, int count,
                    bool leaves_short_page = false) {
    const int last = last_line(routine);
    const scoped_value mode(scr->mode);
    mode_np(down ? mode_rec::next_scr : mode_rec::prev_scr, true);
    arrowoff(routine);
    scr->flags |= frame_filling;
    set_review_line(first_line);
    down ? clear_lines(routine, 0, first_line - 1) : clear_lines(routine, first_line + 1, last);
    const filling filled = show_lines(routine, down, from_current && has_current_row(routine), count);
    scr->flags &= ~frame_filling;
    if (leaves_short_page && filled.end == step_end::done && filled.shown < count) return filled;
    down ? clear_lines(routine, scr->review_line, last) : clear_lines(routine, 0, scr->review_line);

    const int room = filled.end != step_end::done ? 1 : 0;  // for the step back, which mustn't scroll
    set_review_line(down ? std::max(scr->review_line - 1, room)
                         : std::min(scr->review_line + 1, last - room));
    if (filled.end == step_end::done && filled.shown == count) {
        arrowon(routine);
    } else if (step(routine, !down, false) != no_row) {
        use_row_mode(!down);
        show_row(routine);
    }
    return filled;
}

// Makes the row current that is shown so many lines before.
static void return_to_line(op_link routine, bool down, int lines) {
    if (lines <= 0) return;
    const scoped_value mode(scr->mode);
    arrowoff(routine);
    lines = pass_rows(routine, !down, lines);
    set_review_line(scr->review_line + (down ? -lines : lines));
    use_row_mode(!down);
    show_row(routine);
}

step_end show_page(op_link routine, int line) {
    const bool down = !runs_bottom_to_top(routine);  // which way the list runs
    const int last = last_line(routine), first_line = down ? 0 : last;
    if (!has_current_row(routine) && !scr_fetch(sel_next) && !scr_fetch(sel_previous)) {
        arrowoff(routine);
        clear_lines(routine, 0, last);
        set_review_line(first_line);
        return step_end::done;
    }
    const int wanted = down ? last - line : line;
    const int behind = pass_rows(routine, down, wanted);
    if (behind == last) return fill(routine, !down, true, last - first_line, last + 1).end;
    const int before = pass_rows(routine, !down, last);  // the rows of a page that ends there
    const filling filled = fill(routine, down, true, first_line, behind < wanted ? before + 1 : last + 1);
    if (filled.end == step_end::done) return_to_line(routine, down, filled.shown - 1 - (before - behind));
    return filled.end;
}

step_end show_end_page(op_link routine, bool top) {
    const sel_direction direction = fetch_direction(routine, top);
    if (direction == sel_previous && !scr->selection->has(sel_reverse))
        sel_restart(scr->selection, false, true);
    scr_fetch(direction);
    return show_page(routine, top ? 0 : last_line(routine));
}

void show_rows(op_link routine) {
    has_review(routine) ? show_page(routine, runs_bottom_to_top(routine) ? last_line(routine) : 0)
                        : show_row(routine);
}

step_end show_found_rows(op_link routine) {
    if (!has_review(routine)) return show_row(routine);
    const bool down = !runs_bottom_to_top(routine);
    const int last = last_line(routine), behind = pass_rows(routine, down, last);
    return fill(routine, !down, true, down ? behind : last - behind, behind + 1).end;
}

// True when the user wants the list from its start, which is then shown.
static bool restarts_at_end(op_link routine, bool down, int reason) {
    iserrno = reason;
    if (!report_end_of_rows(down)) return false;
    pos_at_start(routine, false);
    return true;
}

step_end show_first_page(op_link routine) {
    const filling filled = fill(routine, true, false, 0, review_occurs(routine));
    if (filled.reason != 0) restarts_at_end(routine, true, filled.reason);
    return filled.end;
}

step_end turn_page(op_link routine, bool down) {
    set_scroll_bar(scroll_bar_middle);
    if (!scr->selection) return step_end::cancelled;
    const int last = last_line(routine), shown_beyond = down ? last - scr->review_line : scr->review_line;
    const int to_pass = has_current_row(routine) ? shown_beyond : 0;
    int reason = 0;
    if (pass_rows(routine, down, to_pass) < to_pass) {
        reason = iserrno;
    } else {
        const filling filled = fill(routine, down, false, down ? 0 : last, last + 1, true);
        if (filled.end != step_end::done || filled.shown > last) return filled.end;
        reason = filled.reason;
    }
    const step_end end = show_page(routine, down ? last : 0);
    return restarts_at_end(routine, down, reason) ? step_end::done : end;
}
