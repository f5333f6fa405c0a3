// The builder's windows and the looks of what stands in them.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "display/client/client_styles.h"
#include "display/widgets/menus.h"
#include "display/widgets/owned_window.h"

namespace zorenq {

constexpr std::uint32_t title_look = di_fld_reverse;
constexpr std::uint32_t current_item_look = di_fld_left | di_fld_reverse;

// Null, after the message that says so, when it can't be made. Only a window with a title has a frame with a
// line for it; every other has a plain frame around it, where the screen leaves room.
window_owner open_builder_window(int rows, int columns, int row, int column, std::string_view title = {});
inline window_owner open_wide_window(int rows, int row) {
    return open_builder_window(rows, DISP_COLS, row, 0);
}

void show_centred(di_window* window, std::uint32_t look, int row, std::string_view text);

// Accept and Correct, centred on a row of the window.
enum { accept_button = 0, correct_button = 1 };
std::array<menu_button, 2> accept_menu(di_window* window, int row);

}  // namespace zorenq
