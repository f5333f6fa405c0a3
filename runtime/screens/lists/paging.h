// Moves through the selection of the running screen, a row or a page at a time, and keeps the review line on
// the current row. "Next" is downwards on the screen, which for REVIEW-BOTTOM-TO-TOP is backwards in the
// selection.
#pragma once

#include "runtime/program/walk_stop.h"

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

// Shows the fields, until a BREAK, CONTINUE or EXIT. So do all that follow.
step_end show_row(op_link routine);
step_end show_detail(op_link routine);  // the same where the line already has this row
// Shows where a step has led to. The whole page is drawn anew when somebody else has removed or inserted a
// row there, and when it is empty, as after a FIND without success.
step_end show_step(op_link routine, row_step step, bool down);

// Pages are as long as the review area and the selection allow. A short list stands at the top, one that runs
// bottom to top at the foot.

// Draws the page anew with the current row on `line`, or as near to it as a full page allows. Where there is
// no current row the next one becomes that, or else the last.
step_end show_page(op_link routine, int line);
void show_rows(op_link routine);  // the same on the list's first line; without a review area only that row
// Of a selection that has just been started: the page at that end of the list.
step_end show_end_page(op_link routine, bool top);
step_end show_first_page(op_link routine);  // the same at the top, with its last row current
// The rows beyond those that are shown. `cancelled` without a selection.
step_end turn_page(op_link routine, bool down);
// After a FIND: the list starts with the current row, also where few rows follow it. Without a review area
// only that row is shown.
step_end show_found_rows(op_link routine);

// Before the user types a key or a new record: the window shows no row that could have any.
void withdraw_quick_links();
// A short list makes room for new records, so that they don't push its rows out of sight.
void move_rows_to_foot(op_link routine);
void open_bottom_line(op_link routine);  // makes the last line current, and free
