// Draws with the screen library what terminal_test looks at, then does what each key asks.
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <string>

#include "curses/curses.h"
#include "curses/keyboard.h"
#include "lib/site/settings.h"

// Draws a fixed screen, or a UTF-8 one or a restored dump as the first argument asks, and then
// loops: log the keys so far on row 10, refresh, read a key, do what it stands for. The log is
// drawn at the top of the next round, after the key's work, so seeing a code means that its action
// is finished. Attributes are set back after each text so that later output starts plain.
static void show(int row, int col, std::string_view text, int attributes = 0) {
    wmove(stdscr, row, col);
    wattrset(stdscr, attributes);
    waddstr(stdscr, text);
    wattrset(stdscr, 0);
}

static void draw_first_screen() {
    show(0, 0, "plain");
    show(1, 0, "underline", A_UNDERLINE);
    show(2, 0, "reverse", A_REVERSE);
    show(3, 0, "blink", A_BLINK);
    show(4, 0, "bold", A_BOLD);
    show(5, 0, "dim", A_DIM);
    show(6, 0,
         "caf\xE9 \xA3"
         "5 \x80");
    wmove(stdscr, 7, 0);
    for (cell glyph : {ACS_ULCORNER, ACS_HLINE, ACS_HLINE, ACS_HLINE, ACS_HLINE, ACS_HLINE, ACS_HLINE,
                       ACS_TTEE, ACS_URCORNER, ACS_VLINE, ACS_DIAMOND})
        waddch(stdscr, glyph);
    // The mark is five characters long and starts six from the right, so the last column stays
    // free: on 80 columns it fills 74 to 78.
    for (int row = 0; row < LINES; row++) show(row, COLS - 6, "|" + std::to_string(10000 + row).substr(1));
    show(8, 0, std::string(8, '\xE9') + " \x9B[2J");
    show(9, 0, std::string(40, '='));
    show(23, 0, "size " + std::to_string(LINES) + " by " + std::to_string(COLS));
}

// Frames and fields keep their columns whatever the characters are made of.
static void draw_utf8() {
    show(0, 0, "na\xC3\xAFve caf\xC3\xA9  then |");
    show(1, 0, "\xE6\x97\xA5\xE6\x9C\xAC", A_UNDERLINE);
    show(2, 0, "\u9089\U000E0102\U00020BB7\U000E0100 then");  // names as a family register writes them
    show(3, 0, "Zoe\u0308 then");
    show(4, 0, "\u05E7\u05D5\u05DC \u05E8\u05DD  12 \u202E34");
    for (int row = 0; row < 5; row++) {
        wmove(stdscr, row, 30);
        waddch(stdscr, ACS_VLINE);
    }
    show(22, 0, "ready");
}

// Hands the terminal to the child in its normal mode. Nothing is restored here; the refresh in the
// main loop brings the screen back.
static void run_child() {
    tmp_endwin();
    if (std::system("stty -a | grep -o ' echo ' ; echo the child writes over the screen") != 0) std::exit(1);
}

static void wide_text() {
    make_wide_scr();
    WINDOW* window = newwin(1, WCOLS, 11, 0);
    waddstr(window, std::string(static_cast<std::size_t>(WCOLS - 4), '.') + "END");
    wrefresh(window);
    delwin(window);
}

int main(int count, char** arguments) {
    std::string mode = count > 1 ? arguments[1] : "", file = count > 2 ? arguments[2] : "";
    std::signal(SIGUSR1, [](int) { wake_key_read(); });
    winitscr();
    if (mode == "utf8") _multi_byte_data = 'M';  // programs read their settings when the screen is there
    nonl();
    cbreak();
    noecho();
    // The modes are saved only after the three calls above have set them, so that a return from a
    // child finds these and not the shell's.
    def_prog_mode();
    bool restored = mode == "restore" && restore_screen(file.c_str());
    if (mode == "utf8") {
        draw_utf8();
    } else if (!restored) {
        draw_first_screen();
    }
    std::string keys;
    for (;;) {
        if (!keys.empty()) show(10, 0, "keys" + keys + "  ");
        wmove(stdscr, 10, 0);
        // A restored image is in curscr, not in stdscr, so refreshing stdscr wouldn't show it.
        wrefresh(restored ? curscr : stdscr);
        int key = wgetch(stdscr);
        // NO_KEY with EINTR is a wake-up and is logged as woken. With another error the loop ends,
        // as it would otherwise spin on a dead input.
        if (key == 'q' || (key == NO_KEY && errno != EINTR)) break;
        if (key == 'c') run_child();
        if (key == 'w') wide_text();
        if (key == 'n') make_norm_scr();
        if (key == 'd') dump_screen(file.c_str());
        if (key == '\f') wrefresh(curscr);
        keys += key == NO_KEY ? " woken" : " " + std::to_string(key);
        if (key == 'm') x_mouse_allowed = 1;
        if (key == KEY_MOUSE_DOWN)
            keys += "@" + std::to_string(x_mouse_row) + "," + std::to_string(x_mouse_col);
    }
    endwin();
}
