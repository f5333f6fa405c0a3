// Moves the cursor on the canvas. It wraps at all four edges.
#include <algorithm>

#include "curses/curses.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/commands/commands.h"

namespace painter::screen {

static int wrapped(int value, int last) {
    // Adding a full turn first keeps the sum from going negative, where % would give a negative
    // result. With a last row of 21, -1 becomes 21 and 22 becomes 0.
    return (value + last + 1) % (last + 1);
}

void uparrow() {
    cursor.row = wrapped(cursor.row - 1, last_row);
}

void downarrow() {
    cursor.row = wrapped(cursor.row + 1, last_row);
}

void leftarrow() {
    cursor.col = wrapped(cursor.col - 1, last_col);
}

void rightarrow() {
    cursor.col = wrapped(cursor.col + 1, last_col);
}

void newline() {
    cursor.col = 0;
    downarrow();
}

bool mouse_move() {
    if (x_mouse_row < 0 || x_mouse_row > last_row || x_mouse_col < 0 || x_mouse_col > last_col) return false;
    cursor = {x_mouse_row, x_mouse_col};
    return true;
}

void move_cursor(position place) {
    // Places in the text count from 1; one that lies off the canvas ends up at the nearest edge.
    cursor = {std::clamp(place.row - 1, 0, last_row), std::clamp(place.column - 1, 0, last_col)};
}

static bool is_visited(canvas_cell object) {
    return object && !(trans_lang_flag && (object.kind == box_object || object.kind == expression_object));
}

void next_prev(int direction) {
    const canvas_cell current = cell_at_cursor();
    const int columns = last_col + 1, last_cell = (last_row + 1) * columns - 1;
    const int start = cursor.row * columns + cursor.col;
    // Cells are numbered in reading order, and the search stops after one full round, leaving the
    // cursor alone if nothing was found.
    for (int cell = start; (cell = wrapped(cell + direction, last_cell)) != start;) {
        const canvas_cell object = cell_at(cell / columns, cell % columns);
        // The other cells of the current object are passed over. Going backwards, the cursor lands
        // on the last cell of the object before.
        if (!is_visited(object) || object == current) continue;
        cursor = {cell / columns, cell % columns};
        return;
    }
}

}  // namespace painter::screen
