#include "language/screen_messages.h"

#include "display/display.h"
#include "language/compile_messages.h"
#include "lib/program_hooks.h"

int err_start = 1, err_end = 22;
int err_curr = 0;

namespace {

void print(std::string_view text) {
    disp_text(std_win, 0, -1, -1, text);
}

void next_line() {
    di_window* window = di_get_std_win();
    if (!window) return;
    if (++err_curr > err_end) {
        if (press_return(window) < 0 && errflg != 0) tidy_up(-1);
        disp_clear_area(window, err_start - 1, 0, err_end - err_start + 1, window->width, di_clear_all);
        err_curr = err_start;
    }
    if (err_curr < err_start) err_curr = err_start;
    disp_move(window, err_curr - 1, 0);
}

// A long report takes more than one row.
void shown() {
    drefresh();
    disp_flush();
    if (std_win) err_curr = std_win->cursor_row + 1;
}

constexpr err_screen screen{print, next_line, shown};

}  // namespace

void show_reports_on_screen() {
    err_screen_form = &screen;
    err_print = print;
}
