// Rows of a review area, and the single-column list that shows part of a caller's array in them.
#pragma once

#include <memory>

#include "display/widgets/list_host.h"

// --- review rows: a null field means the window's first review area or data grid ---
void disp_rev_curr(di_window* window, di_field* review, int row);
void disp_rev_hilite_row(di_window* window, di_field* grid, int row, int flag);
void disp_set_scroll_bar(di_window* window, di_field* review, int position);
void disp_rev_scroll(di_window* window, di_field* review, int first_row, int last_row, int up);
void disp_rev_clear(di_window* window, di_field* review, int first_row, int last_row);
void clear_rev_marks();
void set_rev_mark(int position, int width);
void store_rev_marks(di_field* review);

// --- single-column list: element N of the caller's array stands on a row of its own ---
// Draws the element on the row; subscript -1 draws an empty row.
using rev_line_proc = std::function<void(int subscript, int row, di_window* window)>;

struct rev_array_ctl {
    list_host host;
    int first_row = 0, last_row = 0;
    int row = 0;  // of the current element
    int elements = 0;
    int subscript = -1;  // of the current element, -1 = none yet
    rev_line_proc line;
};

int start_rev_array(di_window* window, int first_row, int last_row, int elements, rev_line_proc line);
int start_rev_array(list_host host, int first_row, int last_row, int elements, rev_line_proc line);
// One list is current at a time; another one shown over it saves and restores it.
std::unique_ptr<rev_array_ctl> rev_save();
void rev_restore(std::unique_ptr<rev_array_ctl> saved);

// Each returns the current subscript.
int rev_disp_scr(int subscript,
                 int placement);  // on the last row (below 0), in the middle (0), on the first row
int rev_next_scr(bool keep);      // keep: the element next to the old page is current
int rev_prev_scr(bool keep);
int rev_next_line();
int rev_prev_line();
int rev_prev_line_ex();  // leaves the current row unmarked
int rev_refresh_line();
int rev_insert();  // a new last element, for the caller to fill and draw
int rev_remove();  // the caller has taken the current element out of its array
void rev_scroll_up(int first_row, int last_row);
int rev_mouse();  // -1 for a click outside the rows
void rev_arrow(int show);
int rev_row();
int rev_subscript();
int rev_elements();
