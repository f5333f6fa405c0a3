// The button fields that stand for the entries of a menu table.
#pragma once

#include "display/widgets/menus.h"

enum menu_button_state { di_plain_button, di_highlighted_button, di_chosen_button };

bool di_may_use(const menu_button& entry);
std::string di_button_help(const menu_button& entry);
// Gives every entry its label, place and hot key, and draws those that the user may use,
// `highlighted` (-1: none) in its state.
void di_draw_buttons(di_window* window, std::span<menu_button> table, int highlighted, bool mode_bar,
                     int button_width);
void di_draw_button(di_window* window, std::span<menu_button> table, int index, menu_button_state state,
                    bool mode_bar, int button_width);
