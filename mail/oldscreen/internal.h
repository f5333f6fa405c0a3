// Shared by the layer's own files only.
#pragma once

#include <memory>

#include "curses/curses.h"
#include "lib/program_hooks.h"

namespace oldscreen {

struct window_deleter {
    void operator()(WINDOW* window) const { delwin(window); }
};
using owned_window = std::unique_ptr<WINDOW, window_deleter>;

// From a place on the terminal, counted from 1, to the window's own, counted from 0.
inline int own_row(const WINDOW* window, int row) {
    return row - window->beg_row - 1;
}
inline int own_col(const WINDOW* window, int col) {
    return col - window->beg_col - 1;
}

// False for a place outside the window: on a narrow terminal nothing of it is shown.
inline bool move_within(WINDOW* window, int row, int col) {
    return col < window->cols && wmove(window, row, col);
}

// Whether the last mouse report lies in these cells of the terminal.
inline bool mouse_is_at(int row, int col, int width) {
    return x_mouse_row + 1 == row && x_mouse_col + 1 >= col && x_mouse_col + 1 < col + width;
}

inline bool has_left_border(const WINDOW* window, int row) {
    return window->line[row][0] == ACS_VLINE || window->line[row][0] == ACS_DVLINE;
}

void put_text(WINDOW* window, cell attributes, int row, int col, std::string_view text);  // at its own place
void need_screen();

// The message line, for the layers below.
void show_message(std::string_view text, bool bell);
void show_info(std::string_view text);
int acknowledge();
void clear_message();
bool is_acknowledging();

int serve_hot_key(int key);  // 0 when it was one and is done

}  // namespace oldscreen
