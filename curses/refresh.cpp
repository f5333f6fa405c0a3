// Brings the terminal up to date with a window: only cells that differ from curscr, the image of what the
// terminal shows, are sent, and all of a refresh in one write.
#include <algorithm>
#include <cstdio>
#include <utility>

#include "curses/internal.h"
#include "curses/pass_through.h"
#include "curses/x11/x11.h"
#include "lib/program_hooks.h"

// Draws a window by comparing its marked lines with curscr. Both wrefresh variants go through
// refresh_lines, which takes the terminal back from printer or shell, clears or scrolls where
// needed, draws line by line and flushes. It only records in curscr where the cursor belongs;
// settle_cursor moves it there later. Each movement starts from _terminal_row and _terminal_col,
// so these must stay true to the terminal.
WINDOW* _win = nullptr;
int _curscr_offset = 0;
bool _screen_lost = false;
int _terminal_row = 0, _terminal_col = 0;

static bool covers_screen(const WINDOW* window) {
    return window->beg_col + window->cols >= screen_cols() && window->lines >= LINES &&
           window->beg_row == 0 && window->beg_col == 0;
}

static void clear_terminal(WINDOW* window) {
    bool redraw = window == curscr;
    if (!redraw && !window->clear_ok && !curscr->clear_ok) return;
    if (curscr->clear_ok || covers_screen(window)) {
        _attroff();
        put_string(cur_term->str("clear"));
        _terminal_row = _terminal_col = 0;
        // For a redraw curscr keeps its cells, which are what must be drawn. Otherwise it turns
        // blank like the terminal, or cells equal to the old image would count as already shown.
        if (!redraw) {
            std::fill(curscr->cells.begin(), curscr->cells.end(), BLANK);
            curscr->clear_ok = false;
            curscr->cur_row = curscr->cur_col = 0;
        }
        touchwin(window);
    }
    window->clear_ok = false;
}

// The window's own columns are up to date; what a shared line has changed beside them stays marked.
static void reset_changes(WINDOW* window, int row) {
    // If the window has columns 10 to 19, a change over 5 to 15 shrinks to 5 to 9. One over 12 to
    // 15 becomes 20 to 9, which is empty and turns into -1.
    int first = window->col_offset, end = window->col_offset + window->cols;
    std::int16_t& from = window->first_changed[row];
    std::int16_t& to = window->last_changed[row];
    if (from >= first && from < end) from = static_cast<std::int16_t>(end);
    if (to >= first && to < end) to = static_cast<std::int16_t>(first - 1);
    if (from > to) from = -1;
}

static void place_cursor(WINDOW* window) {
    if (window == curscr) return;
    int row = window->beg_row + window->cur_row;
    int col = window->beg_col + window->cur_col - _curscr_offset;
    // The cursor stays where drawing left it, and the window adopts that place, or its top left
    // corner if it lies outside.
    if (window->leave_ok) {
        row = _terminal_row - window->beg_row;
        col = _terminal_col - window->beg_col;
        bool inside = row >= 0 && row < window->lines && col >= 0 && col < window->cols;
        window->cur_row = static_cast<std::int16_t>(inside ? row : 0);
        window->cur_col = static_cast<std::int16_t>(inside ? col : 0);
        row = _terminal_row;
        col = _terminal_col;
    }
    curscr->cur_row = static_cast<std::int16_t>(row);
    curscr->cur_col = static_cast<std::int16_t>(col);
}

static int refresh_lines(WINDOW* window, int lines) {
    if (_batched || _no_output || !window || !curscr) return 1;
    slave_off();
    // Must come before the test of _screen_lost, which enter_screen_mode sets.
    if (_endwin) {
        reset_prog_mode();
        enter_screen_mode();
    }
    // Reset before the inner wrefresh, which could otherwise call itself without end.
    if (std::exchange(_screen_lost, false)) {
        if (covers_screen(window)) {
            curscr->clear_ok = true;
        } else {
            wrefresh(curscr);
        }
    }
    _win = window;
    clear_terminal(window);
    scroll_moved_lines(window, lines);
    int result = 1;
    for (int row = 0; row < lines && result; row++) {
        if (window->first_changed[row] == -1) continue;
        // A 0 ends the loop with this line still marked, so a later refresh takes it up again.
        result = makech(window, row);
        if (result) reset_changes(window, row);
    }
    place_cursor(window);
    _win = nullptr;
    // The last run of equal characters is still held back and would miss the flush.
    multi_putchar(0);
    flush_terminal();
    x_refresh();
    return result;
}

int wrefresh(WINDOW* window) {
    return refresh_lines(window, window ? window->lines : 0);
}

int wrefresh23(WINDOW* window) {
    // With LINES at 24, a window of 24 lines from row 0 draws 23, but one of 3 lines from row 20
    // draws all 3.
    bool reaches_last_line = window->beg_row + window->lines > LINES - 1;
    return refresh_lines(window, window->lines - (reaches_last_line ? 1 : 0));
}

void domvcur(int from_row, int from_col, int to_row, int to_col) {
    if (curscr->attrs && !cur_term->flag("msgr") && curscr->attrs != A_ALTCHARSET) _attroff();
    mvcur(from_row, from_col, to_row, to_col);
}

void move_terminal_cursor(int row, int col) {
    if (row != _terminal_row || col != _terminal_col) domvcur(_terminal_row, _terminal_col, row, col);
    _terminal_row = row;
    _terminal_col = col;
}

void record_cursor(int row, int col) {
    _terminal_row = row;
    _terminal_col = col;
    curscr->cur_row = static_cast<std::int16_t>(row);
    curscr->cur_col = static_cast<std::int16_t>(col);
}

void settle_cursor() {
    if (_batched || _no_output || _endwin || !curscr) return;
    if (_terminal_row == curscr->cur_row && _terminal_col == curscr->cur_col) return;
    _win = curscr;
    move_terminal_cursor(curscr->cur_row, curscr->cur_col);
    _win = nullptr;
    multi_putchar(0);
    flush_terminal();
}

void crefresh(int row, int col) {
    if (_batched || !curscr) return;
    move_terminal_cursor(row, col);
    record_cursor(row, col);
    multi_putchar(0);
    flush_terminal();
    x_refresh();
}
