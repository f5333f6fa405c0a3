// The canvas: which object covers each cell of the screen, with other units as a background behind it, and
// how it is drawn into the painter's window. Rows and columns count from 0, but in a `position` from 1.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "painter/screen/model/model.h"

struct di_window;

namespace painter::screen {

inline constexpr int canvas_rows = 23, canvas_columns = 132;

// --- cells ---

// The object that shows there: one that is on top in all its cells, else a box. None outside the canvas.
canvas_cell cell_at(int row, int column);
inline canvas_cell cell_at_cursor() {
    return cell_at(cursor.row, cursor.col);
}
// The first and the last column of the run of equal cells through a cell.
int find_start_colon(int row, int column);
int find_end_colon(int row, int column);  // nothing here calls it

position object_position(canvas_cell object);  // of its first cell; a prompt's own
int cells_before_anchor(canvas_cell object);   // left of its `@`, where the window leaves it room
int object_length(canvas_cell object);         // in cells; not of a box
std::string object_text(canvas_cell object);   // as shown; empty for fields and boxes

// Enters all of `painted` on an emptied canvas, later statements on top. `parse` does it; others call it when
// they have changed the objects' texts.
void fill_canvas();
void put_screen(canvas_cell object);     // enters it, or brings it to the top
void lift_object(canvas_cell object);    // takes it off, and what it covered shows again
void rotate_field(int row, int column);  // the object there goes below those that it overlaps

// --- the background ---

void add_to_background();  // all of `painted`
void clear_background();

// --- drawing ---

extern di_window* full_win;  // the painter's window

// The two rows below the canvas, for texts and inputs in `full_win`. Where that window has ended they are the
// message line, so on a terminal of 24 lines without hints they are the same.
int status_row();
int hint_row();

int display_width();
void show_scr();
void show_yx(int row, int column);  // both from 1, on the status line
void showtext();                    // pages through the unit's text
std::uint32_t conv_attr(int attributes);

// --- texts ---

std::string convert_to_string(std::string_view text);  // without its quotes, if it starts with one
bool is_trailing_colon(std::string_view text);

}  // namespace painter::screen
