// A window that goes away at the end of its scope.
#pragma once

#include <memory>
#include <string_view>

#include "display/display.h"

struct window_closer {
    // When the program is being ended, the display may have gone first, with all its windows.
    void operator()(di_window* window) const {
        if (main_win) destroy_window(window);
    }
};
using window_owner = std::unique_ptr<di_window, window_closer>;

// Null when there is no room for it.
inline window_owner open_owned_window(std::uint32_t style, int rows, int columns, int row, int column,
                                      std::string_view title) {
    window_owner window(define_window(nullptr, style, rows, columns, row, column));
    if (window && activate_window(window.get(), title) < 0) window.reset();
    return window;
}
