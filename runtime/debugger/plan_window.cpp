// The window in which the planner of SELECT tells what it has chosen, while the debugger's ";is" is on.
#include <utility>

#include "display/display.h"
#include "display/text_width.h"
#include "lib/program_hooks.h"
#include "runtime/debugger/debugger.h"
#include "runtime/debugger/session.h"
#include "runtime/select/select.h"

// Lets the planner of SELECT report into a window through the hooks in sel_hooks. Beginning a plan
// opens the window and answers how much is to be reported, each line fills a row and waits for the
// user when the page is full, and the end waits once more and destroys it. A null window makes
// lines and end do nothing.
std::int16_t deb_show_select_opt = 0;

static di_window* window;
static int row;

static select_hooks::plan_detail plan_begin() {
    if (deb_show_select_opt == 0 || _batched) return select_hooks::no_plan;
    // The window lies over that of the running routine, or over the standard one.
    di_window* const parent = scr && scr->window ? scr->window : di_get_std_win();
    window = define_window(parent, di_win_dialog | di_win_popup, DISP_LINES - 1, DISP_COLS, 0, 0);
    if (!window) return select_hooks::no_plan;
    activate_window(window, "SELECT information");
    row = 0;
    return deb_show_select_opt < 0 ? select_hooks::all_plans : select_hooks::chosen_plan;
}

static void plan_line(const std::string& line) {
    if (!window) return;
    if (row == window->height - 1) {  // the last row has the button
        press_return(window);
        disp_clear(window);
        row = 0;
    }
    disp_text(window, 0, row++, 0, text_of_width(line, static_cast<std::size_t>(window->width)));
}

static void plan_end() {
    if (!window) return;
    press_return(window);
    destroy_window(std::exchange(window, nullptr));
}

void install_plan_window() {
    sel_hooks.plan_begin = plan_begin;
    sel_hooks.plan_line = plan_line;
    sel_hooks.plan_end = plan_end;
}
