// Flags of fields and styles of windows that only the workstation client shows. A terminal keeps them and
// draws nothing for them.
#pragma once

#include <cstdint>

constexpr std::uint32_t di_fld_flat_frame = 0x1, di_fld_3d_frame = 0x2;  // around data
constexpr std::uint32_t di_fld_any_frame = 0x7;                          // such a text shows data
constexpr std::uint32_t di_fld_no_row_lines = 0x8;                       // a review area
constexpr std::uint32_t di_fld_background_bitmap = 0x10, di_fld_stretched = 0x100;
constexpr std::uint32_t di_fld_italic = 0x200;
constexpr std::uint32_t di_fld_focused = 0x400;         // a button
constexpr std::uint32_t di_fld_double_line = 0x2;       // a box
constexpr std::uint32_t di_fld_absolute = 0x8000;       // a box that ends before its last row and column
constexpr std::uint32_t di_fld_second_style = 0x10000;  // a button
constexpr std::uint32_t di_fld_left = 0x40000;
constexpr std::uint32_t di_fld_sortable = 0x80000;        // a grid's column
constexpr std::uint32_t di_fld_screen_button = 0x100000;  // an option that is not a menu's
constexpr std::uint32_t di_fld_fixed_pitch = 0x2000000;

constexpr std::uint32_t di_win_menu = 0x1000, di_win_tree_menu = 0x8000;
constexpr std::uint32_t di_win_correctable = 0x4000;  // a click on a field may start a correction
constexpr std::uint32_t di_win_quick_links = 0x80000, di_win_has_quick_links = 0x100000;
constexpr std::uint32_t di_win_function_keys_sent = 0x400000;
