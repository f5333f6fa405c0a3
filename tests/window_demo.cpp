// Draws with the screen library what terminal_test looks at, then does what each key asks.
#include <cstdlib>
#include <cstring>
#include <string>

#include "curses/curses.h"

namespace {

void show(int row, int col, std::string_view text, int attributes = 0) {
    wmove(stdscr, row, col);
    wattrset(stdscr, attributes);
    waddstr(stdscr, text);
    wattrset(stdscr, 0);
}

void draw_first_screen() {
    show(0, 0, "plain");
    show(1, 0, "underline", A_UNDERLINE);
    show(2, 0, "reverse", A_REVERSE);
    show(3, 0, "blink", A_BLINK);
    show(4, 0, "bold", A_BOLD);
    show(5, 0, "dim", A_DIM);
    // The literal is split because a hex escape takes every hex digit that follows: \xA35 would be
    // one character, not a pound sign and a 5.
    show(6, 0,
         "caf\xE9 \xA3"
         "5");
    wmove(stdscr, 7, 0);
    for (cell glyph : {ACS_ULCORNER, ACS_HLINE, ACS_HLINE, ACS_HLINE, ACS_HLINE, ACS_HLINE, ACS_HLINE,
                       ACS_TTEE, ACS_URCORNER, ACS_VLINE, ACS_DIAMOND})
        waddch(stdscr, glyph);
    // Adding 10000 and cutting off the 1 pads to four digits: row 7 gives |0007. These five
    // characters leave the last column free.
    for (int row = 0; row < LINES; row++) show(row, COLS - 6, "|" + std::to_string(10000 + row).substr(1));
    show(9, 0, std::string(40, '='));
    show(23, 0, "size " + std::to_string(LINES) + " by " + std::to_string(COLS));
}

void run_child() {
    tmp_endwin();
    // The status is that of the last echo, so a grep that finds nothing, as when stty prints
    // -echo, does not end the program.
    if (std::system("stty -a | grep -o ' echo ' ; echo the child writes over the screen") != 0) std::exit(1);
}

void wide_text() {
    make_wide_scr();
    WINDOW* window = newwin(1, WCOLS, 11, 0);
    // The dots and END fill all but the last cell: at 132 columns, 128 + 3 = 131.
    waddstr(window, std::string(static_cast<std::size_t>(WCOLS - 4), '.') + "END");
    wrefresh(window);
    delwin(window);
}

}  // namespace

int main(int count, char** arguments) {
    winitscr();
    nonl();
    cbreak();
    noecho();
    def_prog_mode();
    // A restore that fails counts as none, and the first screen is drawn instead.
    bool restored = count > 2 && std::strcmp(arguments[1], "restore") == 0 && restore_screen(arguments[2]);
    if (!restored) draw_first_screen();
    for (;;) {
        wmove(stdscr, 10, 0);
        wrefresh(restored ? curscr : stdscr);
        int key = wgetch(stdscr);
        if (key == 'q' || key == NO_KEY) break;
        if (key == 'c') run_child();
        if (key == 'w') wide_text();
        if (key == 'n') make_norm_scr();
        if (key == 'd' && count > 2) dump_screen(arguments[2]);
        if (key == 12) wrefresh(curscr);
        // The trailing blanks wipe what a longer number left, as when key 99 follows key 113.
        show(10, 0, "key " + std::to_string(key) + "   ");
    }
    endwin();
}
