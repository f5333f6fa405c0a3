// The cursor of the pick grid, and its page markers.
#include "enquiry/common/picking/pick_grid.h"

#include "curses/curses.h"
#include "display/widgets/page_markers.h"

constexpr int rows = pick_grid::rows;

// A page begins at a multiple of `rows`, whether it is turned by 24 items or by 12, so the
// remainder is the line in either column.
static int line_of(const pick_grid& grid) {
    return grid.current % rows;
}

static bool has_item_below(const pick_grid& grid) {
    return line_of(grid) < rows - 1 && grid.current + 1 < grid.count;
}

// Puts the cursor on the first item of the new page. With a step of 12, turning on from 0 gives
// item 12 and offset 12, so that `first` is 12 too. It checks no bounds: ask `has_page_before` or
// `has_page_after` first.
void pick_grid::turn_page(int pages) {
    current = first() + pages * page_step;
    offset = current % page_size;
}

// An item outside the page shown brings back the regular pages, so item 30 is shown on the page
// from 24. The test must precede the assignment, because `first` depends on `current`.
void pick_grid::go_to(int item) {
    if (item < first() || item >= first() + page_size) offset = 0;
    current = item;
}

void up_o(pick_grid& grid) {
    if (line_of(grid) > 0)
        --grid.current;
    else
        while (has_item_below(grid)) ++grid.current;
}

void down_o(pick_grid& grid) {
    // From the lowest item this takes off the whole line number, which leads to the top: 29 goes
    // to 24.
    grid.current += has_item_below(grid) ? 1 : -line_of(grid);
}

void left_o(pick_grid& grid) {
    if (grid.on_the_right(grid.current)) {
        grid.current -= rows;
        return;
    }
    // Wraps to the other column one line higher: 3 of 24 goes to 15 and then 14. Without an item
    // on the right only the step up remains.
    if (grid.current + rows < grid.count) grid.current += rows;
    if (line_of(grid) > 0) --grid.current;
}

void right_o(pick_grid& grid) {
    if (grid.on_the_right(grid.current)) {
        grid.current -= rows;
    } else if (grid.current + rows < grid.count) {
        grid.current += rows;
        return;
    }
    // Reached after wrapping from the right, or when the right has no item on this line; either
    // way the cursor goes a line down, if an item is there.
    if (has_item_below(grid)) ++grid.current;
}

bool mouse_o(const di_window* window, pick_grid& grid) {
    const int line = x_mouse_row - window->row - grid.first_row, column = x_mouse_col - window->col;
    if (line < 0 || line >= rows || column < 0 || column >= 2 * grid.column_distance) return false;
    // The division gives 0 for the left column and 1 for the right, so column 45 adds 12 items.
    // The gap between cells belongs to the cell before it.
    const int item = grid.first() + column / grid.column_distance * rows + line;
    if (item >= grid.count) return false;
    grid.current = item;
    return true;
}

bool steer_grid(const di_window* window, pick_grid& grid, int key) {
    const bool right = grid.on_the_right(grid.current);
    // A page is turned only from its outer column, and only when there is one to turn to. Else the
    // cursor wraps within the page.
    const bool turns_back = !right && grid.has_page_before(), turns_on = right && grid.has_page_after();
    switch (key) {
        case di_key_up: up_o(grid); break;
        case di_key_down: down_o(grid); break;
        case di_key_left: turns_back ? grid.turn_page(-1) : left_o(grid); break;
        case di_key_right: turns_on ? grid.turn_page(1) : right_o(grid); break;
        case di_key_mouse_select:
            // The markers stand on row 0, above the grid, so a click on one without a page behind
            // it finds no item either.
            if (back_marker.is_clicked(window, 0) && grid.has_page_before())
                grid.turn_page(-1);
            else if (forward_marker.is_clicked(window, 0) && grid.has_page_after())
                grid.turn_page(1);
            else
                mouse_o(window, grid);
            break;
        default: return false;
    }
    return true;
}

void show_page_markers(di_window* window, const pick_grid& grid) {
    // Clears from the start of one marker to the end of the other, so that one which no longer
    // applies disappears.
    disp_clear_area(window, 0, back_marker.column, 1,
                    forward_marker.column + forward_marker.width() - back_marker.column, di_clear_all);
    if (grid.has_page_before()) back_marker.show(window, 0);
    if (grid.has_page_after()) forward_marker.show(window, 0);
}
