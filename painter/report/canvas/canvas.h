// The canvas: one cell for each column of each report line, which says what object shows there. Where objects
// start in the same cell, the oldest shows and the others wait in that cell's queue.
#pragma once

#include <vector>

#include "lib/letters.h"
#include "painter/report/model/model.h"

namespace painter::report {

void fill_canvas();  // from `painted`

canvas_cell cell_at(int row, int column);  // no object outside the canvas
inline canvas_cell cell_at_cursor() {
    return cell_at(session.row, session.col);
}
column_letter letter_at(int row, int column);  // as it is drawn; 0: nothing
bool row_is_empty(int row);
std::vector<canvas_cell> items_on(int row);  // from left to right, hidden ones too
int run_length(int row, int column);         // of the equal cells from this one on
bool is_overlaid(canvas_cell object);        // another one starts in the same cell

void rotate_field(canvas_cell object);  // shows the next of those that start where it does
void show_on_top(canvas_cell object);
void lift_object(canvas_cell object);  // hides it until the canvas is filled again

// The background: the letters of the sections that are shown behind the painted one.
void make_scr();  // adds the canvas to it
void clear_background();
column_letter background_at(int row, int column);  // 0: nothing

}  // namespace painter::report
