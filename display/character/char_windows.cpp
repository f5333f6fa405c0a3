// The character back end's windows: each has a body, most have a frame with a border and perhaps a title. The
// whole screen is repainted from the window tree.
#include <algorithm>

#include "display/character/character.h"
#include "lib/character_columns.h"
#include "lib/program_hooks.h"

// The main window's last line belongs to messages.
static int last_line() {
    return main_win->height - 1;
}

// Besides the style, two places rule out a frame: a window that fills all above the message line,
// and one that starts in the last two rows, such as row 22 or 23 of 24.
static bool is_frameless(const di_window* window) {
    bool fills_screen = window->row == 0 && window->col == 0 && window->width >= main_win->width &&
                        window->height >= last_line();
    return (window->style & di_win_frameless) || fills_screen || window->row > main_win->height - 3;
}

static int sides_with_room(const di_window* window) {
    int sides = 0;
    if (window->row > 0) sides |= box_top;
    if (window->col > 0) sides |= box_left;
    if (window->col + window->width < main_win->width) sides |= box_right;
    // The border must stay above the message line: on 24 rows, a window at row 5 with 17 lines
    // ends before row 22, which is free for it.
    if (window->row + window->height < last_line()) sides |= box_bottom;
    return sides;
}

// The frame surrounds the body; a title takes a line of its own between border and body.
static void make_frame(di_window* window, std::string_view title) {
    int sides = sides_with_room(window);
    if (!sides) return;
    int top = window->row - (sides & box_top ? 1 : 0), left = window->col - (sides & box_left ? 1 : 0);
    int bottom = window->row + window->height + (sides & box_bottom ? 1 : 0);
    int right = window->col + window->width + (sides & box_right ? 1 : 0);
    // Nothing is left above the border for the extra line.
    if (top == 0) title = {};
    if (!title.empty()) top--;
    // With room all round, a titled body at row 5, column 10, of 3 lines and 20 columns gets a
    // frame of 6 by 22 at row 3, column 9: border in row 3, title in row 4, lower border in row 8.
    WINDOW* frame = newwin(bottom - top, right - left, top, left);
    if (!frame) return;
    window->frame = frame;
    bool is_double = (window->style & di_win_message) || !title.empty();
    di_curses_draw_box(frame, 0, 0, 0, 0, sides | (is_double ? box_double : 0));
    if (title.empty()) return;
    title = text_in_columns(title, static_cast<std::size_t>(std::max(frame->cols - 2, 0)));
    wmove(frame, 1, std::max((frame->cols - text_columns(title)) / 2, 1));
    wattrset(frame, A_UNDERLINE);
    waddstr(frame, title);
    wattrset(frame, 0);
}

// No larger than the screen: the cursor must never be sent beyond it.
static WINDOW* make_body(const di_window* window) {
    // The inner maximum keeps the upper bound at 1 or more, as std::clamp needs bounds in order.
    // Five lines at row 22 of 24 become two.
    int lines = std::clamp<int>(window->height, 1, std::max(WLINES - window->row, 1));
    int cols = std::clamp<int>(window->width, 1, std::max(WCOLS - window->col, 1));
    if (window != _msg_win) return newwin(lines, cols, window->row, window->col);
    // The message line changes its width with the screen.
    WINDOW* body = newwin(lines, WCOLS, window->row, window->col);
    if (body) body->cols = static_cast<std::int16_t>(cols);
    return body;
}

static void paint_window(const di_window* window, WINDOW* screen) {
    if (window->body && !(window->style & di_win_hidden)) {
        // The frame's area includes the body's, so the body has to come second.
        if (window->frame) overwrite(window->frame, screen);
        overwrite(window->body, screen);
    }
    // Newest first in the list, so painted last.
    for (auto child = window->children.rbegin(); child != window->children.rend(); ++child)
        if (child->get() != _msg_win) paint_window(child->get(), screen);
}

// One line less than the screen is enough, since the message line is painted separately.
static bool covers(const di_window* window, const WINDOW* screen) {
    const WINDOW* body = window->body;
    return body && !(window->style & di_win_hidden) && body->beg_row == 0 && body->beg_col == 0 &&
           body->cols >= screen->cols && body->lines >= screen->lines - 1;
}

// A window of the size of the screen, in which it is put together.
static WINDOW* blank_screen() {
    static WINDOW* screen = nullptr;
    // The window is kept between repaints and made anew only when the screen's size has changed.
    if (screen && screen->cells.size() != curscr->cells.size()) {
        delwin(screen);
        screen = nullptr;
    }
    if (!screen) screen = newwin(WLINES, WCOLS, 0, 0);
    if (!screen) screen = stdscr;
    screen->scroll_ok = false;
    screen->leave_ok = true;  // the cursor belongs to the window on top
    screen->lines = static_cast<std::int16_t>(_are_wide ? WLINES : LINES);
    screen->cols = static_cast<std::int16_t>(_are_wide ? WCOLS : COLS);
    _swflags_(screen);
    werase(screen);
    return screen;
}

bool is_in_sight(const di_window* window, int row, int col) {
    const WINDOW* const body = window->body;
    return !body || (row < body->lines && col < body->cols);
}

// Does nothing for a window that has a body. A new one starts hidden, and di_curses_refresh draws
// nothing until that bit is cleared; -1 means that no body could be made.
int di_curses_act_win(di_window* window, std::string_view title) {
    if (window->body) return 0;
    if (is_frameless(window)) {
        window->style |= di_win_frameless;
    } else {
        make_frame(window, title);
    }
    window->body = make_body(window);
    if (!window->body) return -1;
    window->style |= di_win_hidden;
    return 0;
}

void di_curses_dest_win(di_window* window) {
    // Must come before the delete: a key reader still waiting on this window would go on using it
    // through current_input.
    if (current_input.window == window->body) current_input.window = nullptr;
    delwin(window->frame);
    delwin(window->body);
    window->frame = window->body = nullptr;
    window->style |= di_win_hidden;
    di_curses_refresh_all(0);
}

void di_curses_upd_win(di_window*, int, std::uint32_t bits) {
    // Both hiding and showing change what is seen of other windows, so the whole screen is put
    // together again.
    if (bits & di_win_hidden) di_curses_refresh_all(0);
}

void di_curses_move(di_window* window) {
    if (!window->body) return;
    wmove(window->body, window->cursor_row, window->cursor_col);
    wrefresh(window->body);
    settle_cursor();
}

void di_curses_refresh(di_window* window) {
    if (!window) window = std_win;
    if (window && window->body && !(window->style & di_win_hidden)) wrefresh(window->body);
}

void di_curses_refresh_all(int clear) {
    if (!curscr || !main_win || _no_output) return;
    if (clear) curscr->clear_ok = true;
    WINDOW* screen = blank_screen();
    // The search goes up from the top window to the nearest one that covers the screen, as what
    // lies behind that can't be seen. If it ends at the root, restwin is laid underneath.
    const di_window* base = _top_win ? _top_win : main_win;
    while (base->parent && !covers(base, screen)) base = base->parent;
    if (!base->parent && restwin) overwrite(restwin, screen);
    bool message_line = _msg_win && _msg_win->body && !(_msg_win->style & di_win_hidden);
    const di_window* messages = message_line ? _msg_win : nullptr;
    // Other windows may cover the message line, unless it is itself on top; then it is painted
    // last.
    if (messages && messages != _top_win) overwrite(messages->body, screen);
    paint_window(base, screen);
    if (messages && messages == _top_win) overwrite(messages->body, screen);
    touchwin(screen);
    wrefresh(screen);
    curscr->clear_ok = false;
}
