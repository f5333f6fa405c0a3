// The operations of the screen library that only code needs which draws with it directly.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "curses/curses.h"

void wclrtobot(WINDOW* window);  // from the cursor to the window's end
void winsertln(WINDOW* window);  // a blank line at the cursor's row; the last line is lost

// Stores a cell as it is, and leaves the cursor alone. A place outside the window is passed over.
inline void put_cell(WINDOW* window, int row, int col, cell character) {
    if (row < 0 || row >= window->lines || col < 0 || col >= window->cols) return;
    set_ch(window, row, col, character);
    window->line[static_cast<std::size_t>(row)][col] = character;
}

// A text of the site's data as cells without attributes, one for each column that it takes, and back.
std::vector<cell> cells_of(std::string_view text);
void append_character(std::string& text, cell character);

// What one column of the terminal shows. The right half of a wide character has no bytes.
struct terminal_column {
    std::string bytes;
    cell attributes = 0;
};
std::vector<terminal_column> columns_shown(const cell* line);  // of curscr

void reset_shell_mode();  // the tty modes that the program was started with, and no attributes
inline void resetterm() {
    reset_shell_mode();
}
int baudrate();  // of the output, in bits per second; 38400 for every faster line

inline double zorterm_version() {  // of the terminal emulator, 0 for a plain terminal
    return zorclient_version();
}
