// The two buttons at the right end of a row that tell of further pages, and lead to them when clicked.
#pragma once

#include <string_view>

#include "curses/curses.h"
#include "display/display.h"

struct page_marker {
    di_key key;
    int column;
    std::string_view label;

    int width() const { return static_cast<int>(label.size()); }
    void show(di_window* window, int row) const {
        activate_field(define_field(di_button_field, window, key, 0, 1, width(), row, column), label);
    }
    bool is_clicked(const di_window* window, int row) const {
        const int at = x_mouse_col - window->col;
        return x_mouse_row == window->row + row && at >= column && at < column + width();
    }
};
inline constexpr page_marker back_marker{100, 69, " <-- "}, forward_marker{101, 75, " --> "};
