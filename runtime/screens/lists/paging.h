// Moves through the selection of the running screen, a row or a page at a time, and keeps the review line on
// the current row. "Next" is downwards on the screen, which for REVIEW-BOTTOM-TO-TOP is backwards in the
// selection.
#pragma once

#include "runtime/program/program_state.h"

// After all but `no_row` a row is in the fields and the caller shows it.
enum row_step {
    no_row,
    same_row,  // the list has no further one, and its end was reported
    new_row,
};
row_step step_next(op_link routine, bool report_end);
row_step step_prev(op_link routine);
// The same for screens that may have no selection.
row_step get_a_rec(op_link routine);  // without a word at the end
row_step get_next_row(op_link routine);
row_step get_prev_row(op_link routine);

// A page on, or with `redraw` the page that starts (next_screen) or ends (prev_screen) at the current row.
// They return -1 without a selection, else as `show_row`.
int next_screen(op_link routine, bool from_current, bool redraw);
int prev_screen(op_link routine, bool from_current, bool redraw);

// Shows the fields: 0, or the code of the BREAK, CONTINUE or EXIT that stopped it.
int show_row(op_link routine);
// The same, or on a review screen the page that starts with the current row.
void show_rows(op_link routine);

// Before the user types a key or a new record: the window shows no row that could have any.
void withdraw_quick_links();
void open_bottom_line(op_link routine);  // scrolls the review area up and makes its last line current
