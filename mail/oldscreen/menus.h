// Tables of options in a window, and the three loops that let the user choose one.
#pragma once

#include <span>
#include <string>

#include "mail/oldscreen/input.h"

namespace oldscreen {

// An '&' in the text marks the hot letter, which is otherwise the first one; "&&" is a plain '&'.
struct menu_option {
    int row = 0, col = 0;  // on the terminal, from 1. Row 0: placed after the one before, from row 22 on
    std::string text = {};
    std::string help = {};
    int level = 0;  // users below it neither see nor reach the option
};
using menu_table = std::span<menu_option>;

// Each returns the index of the chosen option or a key code; `key_escape` too when no option from `current`
// on may be used. `first`: the table has yet to be placed and drawn. The highlighted option of a menu bar is
// `current_menu_opt`.
// Options in rows and columns. Keys: escape, back, finish.
int wget_option(WINDOW* window, menu_table options, int current, bool first);
// A menu bar. Keys: escape, back, finish, up, down, mouse released, mouse click.
int wget_mode(WINDOW* window, menu_table options, int current, bool first);
// A menu bar without highlight beside a list, which keeps the cursor. Keys: `key_select` for Enter, escape,
// back, finish, help, the arrows and the mouse.
int wget_mode_arrow(WINDOW* window, menu_table options, int current, bool first);

enum option_state { option_normal, option_highlighted, option_chosen };
// Places the options and draws all but `current`. `bar`: they are a menu bar's.
void show_menu_options(WINDOW* window, menu_table options, int current, bool bar);
void draw_menu_option(WINDOW* window, menu_table options, int index, option_state state, bool bar);
int prompt_len(std::string_view text);  // without its markers

}  // namespace oldscreen
