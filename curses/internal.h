// What the parts of the screen library share and programs don't see.
#pragma once

#include <string_view>

#include "curses/curses.h"

// How characters reach the terminal: as they are, as UTF-8 made from Latin-1, or as UTF-8 that the cells hold
// already.
enum class character_output { raw, utf8, data_is_utf8 };
extern character_output _locale_output;  // what the terminal takes
// A program reads the installation's data mode after it has started the screen.
character_output output_encoding();

void enter_screen_mode();

// The screen keeps the size that it has begun with. A window that was made smaller has lost a part of it, so
// all is drawn again once there is room: the signal wakes the key reader, which calls the second function.
void watch_window_size();
void redraw_resized_window();

bool has_multibyte_text(const cell* line);  // only where the data is UTF-8
void update_multibyte_line(int row, const cell* wanted, bool redraw);
void leave_last_column();  // after writing: the terminal wraps there

// The cells of a window's line that have changed and that the screen has room for, in window columns.
struct cell_range {
    int first = 0, last = -1;
};
cell_range changed_cells(const WINDOW* window, int row);
int screen_col(const WINDOW* window);  // of the window's first column
int makech(WINDOW* window, int row);   // updates one line; 0 when the screen's last cell had to be left out
void scroll_moved_lines(const WINDOW* window, int lines);

// The terminal no longer shows what curscr says: it was given away or has just been started.
extern bool _screen_lost;

// Where the terminal's cursor is. curscr has the place where it belongs: it is sent there when a key is read,
// so that the refreshes in between don't send it to and fro.
extern int _terminal_row, _terminal_col;
void move_terminal_cursor(int row, int col);

void put_string(const char* capability);  // null sends nothing
void put_character(cell character);       // a cell's character, in the terminal's own encoding

// A blank looks the same with these attributes as without.
constexpr int unseen_on_blanks = A_ALTCHARSET | A_BOLD | A_DIM | A_BLINK;
bool looks_same(cell character);  // with the attributes that are on now

// How many of the bytes that wait for a read were typed in the shell's mode, in which the line turns Enter
// into a newline.
extern int _typed_before;

// Waits until the file can be read. False after an error, and with EINTR after a signal, a wake-up or an
// awaited pause.
bool await_input(int file);

inline int screen_cols() {
    return _are_wide ? WCOLS : COLS;
}
inline int screen_lines() {
    return _are_wide ? WLINES : LINES;
}

// "2.1" and its kin: the number before the '.' and one digit behind it.
double emulator_version(std::string_view text);
