// Moves of the cursor over the canvas. Sideways the view jumps between a few fixed places.
#include <algorithm>
#include <span>

#include "curses/curses.h"
#include "display/display.h"
#include "painter/report/canvas/canvas.h"
#include "painter/report/canvas/view.h"

namespace painter::report {

constexpr int last_view_row = canvas_rows - view_rows;

static std::span<const int> view_places() {
    // In rising order from 0, as the searches in `follow_cursor` and `start_cursor` need it.
    static constexpr int narrow[] = {0, 52, 100}, wide[] = {0, 48};
    if (session.screensize == narrow_window) return narrow;
    return wide;
}

static void move_view(int from_row, int from_col) {
    // An unchanged view asks for no redraw, so plain cursor steps stay cheap.
    if (from_row != session.from_row || from_col != session.from_col) session.clrs = redraw::canvas;
    session.from_row = from_row;
    session.from_col = from_col;
}

int view_left() {
    return std::max(session.from_col, options.margin);
}

// The last column in view, itself included, even where the screen reaches beyond the canvas.
int view_right() {
    return std::min(session.from_col + session.screensize, canvas_columns) - 1;
}

void follow_cursor() {
    // `from_col` has to be one of the places, or the search ends behind the list. Going left from
    // 52 to 51 in the narrow view steps back to place 0.
    auto place = std::ranges::find(view_places(), session.from_col);
    while (session.col < *place) --place;
    while (session.col >= *place + session.screensize) ++place;
    // Up or down, the view moves just as far as it takes to show the cursor's row.
    move_view(std::clamp(session.from_row, session.row - view_rows + 1, session.row), *place);
}

void start_cursor() {
    const int page_start = options.margin / session.screensize * session.screensize;
    session.row = session.from_row = 0;
    session.col = options.margin;
    // The last place not beyond the margin's page: a page start of 80 gives 52 in the narrow list
    // and 48 in the wide one.
    session.from_col = *std::prev(std::ranges::upper_bound(view_places(), page_start));
    follow_cursor();
}

static void go_to_row(int row) {
    // `transfer` changes only an object's column, so the cursor has to stay in its row.
    if (session.carried) return disp_beep();
    session.row = row;
    follow_cursor();
}

void uparrow() {
    // From the top row the cursor goes to the foot of the first view, not to the end of the
    // canvas.
    go_to_row(session.row > 0 ? session.row - 1 : view_rows - 1);
}

void downarrow() {
    // From the last row it returns to the top of the present view.
    go_to_row(session.row + 1 < canvas_rows ? session.row + 1 : session.from_row);
}

void leftarrow() {
    session.col = session.col > options.margin ? session.col - 1 : view_right();
    follow_cursor();
}

void rightarrow() {
    session.col = session.col + 1 < canvas_columns ? session.col + 1 : view_left();
    follow_cursor();
}

void newline() {
    session.col = view_left();
    downarrow();
}

void downpage() {
    if (session.from_row >= last_view_row) return go_to_row(canvas_rows - 1);
    // The last step is shortened so that the view doesn't run past the canvas.
    move_view(std::min(session.from_row + view_rows, last_view_row), session.from_col);
    session.row = session.from_row;
}

void uppage() {
    if (session.from_row == 0) return go_to_row(0);
    move_view(std::max(session.from_row - view_rows, 0), session.from_col);
    session.row = session.from_row + view_rows - 1;
}

void next_prev(int direction) {
    const canvas_cell start = cell_at_cursor();
    const int start_row = session.row, start_col = session.col;
    // Goes cell by cell through the view and round its edges, until another item shows or the
    // start is reached again. The cursor must therefore begin inside the view, or the start would
    // never come up. `direction` is 1 or -1.
    do {
        const int column = session.col + direction;
        if (column >= view_left() && column <= view_right()) {
            session.col = column;
        } else if (session.carried) {
            return;
        } else {
            session.col = direction > 0 ? view_left() : view_right();
            session.row =
                session.from_row + (session.row - session.from_row + direction + view_rows) % view_rows;
        }
        if (is_item(cell_at_cursor()) && cell_at_cursor() != start) return;
    } while (session.row != start_row || session.col != start_col);
}

void mouse_move() {
    // `row` counts from the top of the view, while `column` is already one of the canvas.
    const int row = x_mouse_row - session.window->row,
              column = session.from_col + x_mouse_col - session.window->col;
    if (row < 0 || row >= view_rows || column < view_left() || column > view_right()) return;
    if (session.carried && session.from_row + row != session.row) return disp_beep();
    session.row = session.from_row + row;
    session.col = column;
}

}  // namespace painter::report
