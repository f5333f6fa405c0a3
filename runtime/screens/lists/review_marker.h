// The lines of a screen's review area, counted from 0, and the mark on the current one.
#pragma once

#include <optional>

#include "runtime/program/program_state.h"

void arrowon(op_link routine);
void arrowoff(op_link routine);
void clr_rev(op_link routine, int first_line, int last_line);

void note_shown_row();                   // that the DETAIL shows the current row
bool has_lost_shown_record();            // a sorted row: one that the user sees there is gone by now
bool shows_old_row();                    // somebody has changed the records that are joined there since
void note_row_on_line(op_link routine);  // that the review line now shows the current row
void note_lost_row(op_link routine);     // that what it shows is gone from the file
void note_new_row(op_link routine);      // that a record is being entered on it
bool is_line_free(int line);
// Whether a line shows a row that doesn't belong there any more, but the current one or none; or any line a
// lost row.
bool is_outdated(int line, bool belongs_to_current);
bool is_page_empty();
std::optional<row_id> record_on_line(int line);  // none where no record is known

inline void set_review_line(int line) {
    scr->review_line = static_cast<std::int16_t>(line);
}
int row_of_review_line(op_link routine, int line);  // on the screen, from 1

enum scroll_bar_place { scroll_bar_top = 1, scroll_bar_middle = 50, scroll_bar_bottom = 100 };
void set_scroll_bar(scroll_bar_place place);
