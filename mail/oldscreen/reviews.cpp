/*
 * Lets the list engines work in a window of the screen library. `window_list_host` supplies the
 * callbacks through which an engine clears, scrolls and marks rows. Engine rows count from 1
 * inside the window, so the callbacks convert them, to terminal rows for `clr_ft` and to rows from
 * 0 for the local helpers.
 */
#include "mail/oldscreen/reviews.h"

#include <memory>
#include <utility>

#include "display/character/character.h"
#include "mail/oldscreen/internal.h"
#include "mail/oldscreen/output.h"

namespace oldscreen {

// Deleting the first row also pulls up what lies below the last one; the insertion pushes that
// back. For rows 2 to 5, row 6 moves to 5 and then returns to 6. The inserted row is blank, so the
// sides of a box are put back from a cell read before the deletion.
static void scroll_rows_up(WINDOW* window, int first, int last) {
    const bool boxed = has_left_border(window, first);
    const cell border = window->line[first][0];
    wmove(window, first, 0);
    wdeleteln(window);
    wmove(window, last, 0);
    winsertln(window);
    if (boxed)
        for (const int col : {0, window->cols - 1}) put_cell(window, last, col, border);
    wrefresh(window);
}

static void put_marker(WINDOW* window, int row, cell marker) {
    const int col = has_left_border(window, row) ? 1 : 0;
    put_cell(window, row, col, marker);
    wmove(window, row, col);
}

list_host window_list_host(WINDOW* window) {
    // The engine says only "no row": which one that frees is kept here.
    const auto marked = std::make_shared<int>(-1);
    return {
        .window = nullptr,
        .origin =
            [=](int& row, int& col) {
                row = window->beg_row - 1;
                col = window->beg_col - 1;
            },
        .clear_rows = [=](int first,
                          int last) { clr_ft(window, window->beg_row + first, window->beg_row + last); },
        .scroll_up = [=](int first, int last) { scroll_rows_up(window, first - 1, last - 1); },
        .mark_row =
            [=](int row) {
                // The old marker goes first, while its row is still known. A row of 0 or less, or
                // one below the window, leaves no marker.
                if (*marked > 0) put_marker(window, *marked - 1, BLANK);
                *marked = row <= window->lines ? row : -1;
                if (*marked > 0) put_marker(window, row - 1, ACS_DIAMOND);
                wrefresh(window);
            },
        .set_position = [](int) {},
        .inform = [](std::string_view text) { info_str(text); },
        .acknowledge = [] { ackmsg(); },
    };
}

void start_rev_array(WINDOW* window, int first_row, int last_row, int elements, review_line line) {
    ::start_rev_array(window_list_host(window), first_row, last_row, elements,
                      [window, line = std::move(line)](int subscript, int row, di_window*) {
                          if (subscript >= 0) line(subscript, row, window);
                      });
}

}  // namespace oldscreen
