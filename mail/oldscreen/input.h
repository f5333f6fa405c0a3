// Keys and one-line fields. Wherever a key is read, the hot keys are served: F2 help, F3 commands, F5 print
// manager, F6 screen print, F9 information, F10 next help, F12 mail. Help and information are the program's
// `hooks.give_help`, `give_nhelp` and `give_info`.
//
// `helpline`, `temp_timeout`, `must_backout`, `return_help_key`, `return_when_full`, `leave_helpline`,
// `backout_eintr` and `can_tab` of display/display.h work here too.
#pragma once

#include <string>
#include <string_view>

#include "curses/curses.h"
#include "display/display.h"

namespace oldscreen {

// 32 to 255 are characters.
constexpr int key_enter = di_key_enter;
constexpr int key_escape = di_key_cancel;  // also the answer of every input during a back-out
constexpr int key_back = di_key_previous;  // F1, previous page
constexpr int key_select = di_key_close;   // no key: Enter in a menu bar beside a list
constexpr int key_finish = di_key_finish;  // F4, next page
constexpr int key_help = di_key_help, key_next_help = di_key_help3, key_find = di_key_find;
constexpr int key_up = di_key_up, key_down = di_key_down, key_right = di_key_right, key_left = di_key_left;
constexpr int key_mouse_pressed = di_key_mouse_moved, key_mouse_released = di_key_mouse_select;
constexpr int key_mouse_click = di_key_lookup;
constexpr int key_timeout = di_key_timeout;
// Only from `get_char_all`
constexpr int key_copy = di_key_copy, key_insert = di_key_insert, key_delete = di_key_delete;
constexpr int key_accept_rest = di_key_accept_rest;
constexpr int key_backspace = di_key_backspace, key_tab = di_key_tab;

extern bool no_echo;  // `get_input` doesn't show what is typed
// F4 after typing ends the field with its text, and leaves the finish pending. The next `get_input` returns
// it when its caller has set `pass_thru_pending_f4`, and else forgets it.
extern bool have_pending_f4, pass_thru_pending_f4;

// One key, read at the window's cursor. `get_char` refuses the editing keys, and takes backspace for left.
int get_char(WINDOW* window);
int get_char_all(WINDOW* window);

// Edits a field over what the screen shows there (rows and columns as in output.h). The result is a key code,
// or above 0 the length of what was typed; only then is `text` replaced, by that.
int get_input(WINDOW* window, int row, int col, std::string& text, int width, bool mandatory);

int count_tab(std::string_view text);  // the columns that it takes, with tab stops at every eighth

}  // namespace oldscreen
