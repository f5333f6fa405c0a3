/*
 * Prints reports of source errors in the standard window, through functions that it installs for
 * the code that reports. err_curr links them: it counts rows from 1, while the display counts from
 * 0. A full area waits for the user before it is used again.
 */
#include "language/screen_messages.h"

#include "display/display.h"
#include "display/text_width.h"
#include "language/compile_messages.h"
#include "lib/program_hooks.h"

int err_start = 1, err_end = 22;
int err_curr = 0;

static void next_line() {
    di_window* window = di_get_std_win();
    if (!window) return;
    if (++err_curr > err_end) {
        // Once there was an error, cancelling here ends the program; otherwise the area is cleared
        // and filled from err_start again.
        if (press_return(window) < 0 && errflg != 0) tidy_up(-1);
        disp_clear_area(window, err_start - 1, 0, err_end - err_start + 1, window->width, di_clear_all);
        err_curr = err_start;
    }
    if (err_curr < err_start) err_curr = err_start;
    disp_move(window, err_curr - 1, 0);
}

// What the window is too narrow for goes on in the next row: the word to blame stands last.
static void print(std::string_view text) {
    for (const int width = std_win ? std_win->width : 0; width > 0 && text_width(text) > width;) {
        const std::string_view row = text_of_width(text, static_cast<std::size_t>(width));
        const std::size_t blank = row.rfind(' ');
        // Cuts after the last blank, or at the full width if there is none or it leads the row.
        const std::size_t taken = blank == row.npos || blank == 0 ? row.size() : blank + 1;
        disp_text(std_win, 0, -1, -1, text.substr(0, taken));
        text.remove_prefix(taken);
        next_line();
    }
    disp_text(std_win, 0, -1, -1, text);
}

static void shown() {
    drefresh();
    disp_flush();
    if (std_win) err_curr = std_win->cursor_row + 1;
}

constexpr err_screen screen{print, next_line, shown};

void show_reports_on_screen() {
    err_screen_form = &screen;
    err_print = print;
}
