// The pop-up windows, oldest first. A window's place in the list is its handle, so one that is removed leaves
// a gap until those after it are gone too.
#include <algorithm>
#include <vector>

#include "mail/oldscreen/internal.h"
#include "mail/oldscreen/message_line.h"
#include "mail/oldscreen/output.h"
#include "mail/oldscreen/windows.h"

namespace oldscreen {

static std::vector<owned_window> win_list;

// Where a window of that size begins: as asked for, but on the screen.
static int placed(int wanted, int size, int room) {
    return wanted == centred ? (room - size) / 2 : std::clamp(wanted, 0, room - size);
}

int WL_create_win(window_border border, int rows, int cols, int row, int col) {
    need_screen();
    if (rows > stdscr->lines || cols > stdscr->cols) return -1;
    owned_window window(
        newwin(rows, cols, placed(row, rows, stdscr->lines), placed(col, cols, stdscr->cols)));
    if (!window) return -1;
    wclear(window.get());
    if (border == single_border) draw_box(window.get(), 0, 0, 0, 0);
    if (border == double_border) draw_dbox(window.get(), 0, 0, 0, 0);
    win_list.push_back(std::move(window));
    return static_cast<int>(win_list.size()) - 1;
}

WINDOW* WL_get_win(int handle) {
    return handle >= 0 && handle < std::ssize(win_list) ? win_list[handle].get() : nullptr;
}

WINDOW* top_window() {
    return win_list.empty() ? stdscr : win_list.back().get();
}

void WL_destroy_win(int handle) {
    if (!WL_get_win(handle)) return;
    win_list[handle].reset();
    while (!win_list.empty() && !win_list.back()) win_list.pop_back();
    WL_refresh_all();
}

void WL_refresh_win(int handle) {
    WINDOW* window = WL_get_win(handle);
    if (!window) return;
    touchwin(window);
    wrefresh(window);
}

void WL_refresh_all() {
    const owned_window screen(stdscr ? newwin(stdscr->lines, stdscr->cols, 0, 0) : nullptr);
    if (!screen) return;
    overwrite(stdscr, screen.get());
    for (const owned_window& window : win_list)
        if (window) overwrite(window.get(), screen.get());
    // The user must not be asked to confirm a message that he can't see any more.
    if (msgflag > 0 && msgwin && msgwin != stdscr) overwrite(msgwin, screen.get());
    wrefresh(screen.get());
}

void WL_end_win() {
    win_list.clear();
}

popup_window::popup_window(window_border border, const window_place& place)
    : handle(WL_create_win(border, place.rows, place.cols, place.row, place.col)) {
    if (handle < 0) info_str("Can't allocate a window");
}

popup_window::~popup_window() {
    WL_destroy_win(handle);
}

}  // namespace oldscreen
