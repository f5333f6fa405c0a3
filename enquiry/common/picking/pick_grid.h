// The grid from which objects and fields are picked: pages of two columns, filled down the left one first.
#pragma once

#include "display/display.h"

struct pick_grid {
    static constexpr int first_row = 2, rows = 12, page_size = 2 * rows;
    static constexpr int cell_width = 36, column_distance = 40, left_column = 2;

    int count = 0;
    int current = 0;
    int page_step = page_size;  // or `rows`: then a page begins with the right column of the one before
    int offset = 0;             // of the page shown from a multiple of the page size

    int first() const { return (current - offset) / page_size * page_size + offset; }  // of the page shown
    bool has_page_before() const { return first() > 0; }
    bool has_page_after() const { return first() + page_step < count; }
    void turn_page(int pages);
    void go_to(int item);  // on whatever page

    static int row_of(int item) { return first_row + item % rows; }
    bool on_the_right(int item) const { return (item - offset) % page_size >= rows; }
    int column_of(int item) const { return left_column + (on_the_right(item) ? column_distance : 0); }
};

// Moves within the page.
void up_o(pick_grid& grid);
void down_o(pick_grid& grid);
void left_o(pick_grid& grid);
void right_o(pick_grid& grid);
// To the item under the mouse, when there is one.
bool mouse_o(const di_window* window, pick_grid& grid);

// Serves the arrows, which turn the page at its sides, and a click on an item or a page marker. False for
// every other key.
bool steer_grid(const di_window* window, pick_grid& grid, int key);
// The buttons at the end of the title row that tell of further pages.
void show_page_markers(di_window* window, const pick_grid& grid);
