// Brings the terminal up to date with a window: only cells that differ from curscr, the image of what the
// terminal shows, are sent, and all of a refresh in one write.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "curses/internal.h"
#include "lib/program_hooks.h"

WINDOW* _win = nullptr;
int _curscr_offset = 0;
bool _screen_lost = false;

namespace {

// Where the terminal's cursor is. curscr has the place where it belongs: it is sent there when a key is read,
// so that the refreshes in between don't send it to and fro.
int last_row = 0, last_col = 0;

enum class outcome { done, stopped_at_corner };

void go_to(int row, int col) {
    if (row != last_row || col != last_col) domvcur(last_row, last_col, row, col);
    last_row = row;
    last_col = col;
}

void enter_screen_mode() {
    reset_prog_mode();
    for (const char* capability : {cur_term->str("is1"), cur_term->str("cvvis"), cur_term->str("smcup"),
                                   cur_term->str("smkx"), _are_wide ? cur_term->str("swide") : nullptr})
        put_string(capability);
    _endwin = false;
}

bool covers_screen(const WINDOW* window) {
    return window->beg_col + window->cols >= screen_cols() && window->lines >= LINES &&
           window->beg_row == 0 && window->beg_col == 0;
}

void clear_terminal(WINDOW* window) {
    bool redraw = window == curscr;
    if (!redraw && !window->clear_ok && !curscr->clear_ok) return;
    if (curscr->clear_ok || covers_screen(window)) {
        _attroff();
        put_string(cur_term->str("clear"));
        last_row = last_col = 0;
        if (!redraw) {
            std::fill(curscr->cells.begin(), curscr->cells.end(), BLANK);
            curscr->clear_ok = false;
            curscr->cur_row = curscr->cur_col = 0;
        }
        touchwin(window);
    }
    window->clear_ok = false;
}

// One line of a window on its way to the terminal.
struct line_update {
    WINDOW* window;
    bool redraw;              // of curscr itself: the terminal has just been cleared
    int row, start = 0;       // the line's screen row and the screen column of its first cell
    int first = 0, last = 0;  // the changed range, in window columns
    int last_text = -1;       // the last column that isn't blank, when `el` may clear the rest; else -1
    cell* from = nullptr;     // the window's cells
    cell* shown = nullptr;    // what the terminal shows there
    bool finished = false;

    cell old_cell(int col) const { return redraw ? BLANK : shown[col]; }
    bool differs(int col) const { return from[col] != old_cell(col); }
};

int last_not_blank(const cell* line, int last) {
    while (last > 0 && line[last] == BLANK) last--;
    return last;
}

// Clears to the end of the line when that spares more characters than it costs.
bool clear_to_end(line_update& line, int col) {
    const char* el = cur_term->str("el");
    int old_text = last_not_blank(curscr->line[line.row], screen_cols() - 1) - line.start;
    int spared = old_text - std::max(line.last_text, col - 1);
    line.last_text = -1;
    if (spared < static_cast<int>(std::strlen(el)) || old_text >= line.window->cols) return false;
    if (!looks_same(BLANK)) _attroff();
    put_string(el);
    std::fill(line.shown + col, line.shown + old_text + 1, BLANK);
    return line.finished = true;
}

void write_cell(line_update& line, int col) {
    cell character = line.from[col];
    if (!looks_same(character)) _attron(character & A_ATTRIBUTES);
    if (!line.redraw) line.shown[col] = character;
    multi_putchar(character);
    last_col++;
}

// The last cell of the screen: writing it would scroll, unless the window wants just that.
outcome write_corner(line_update& line, int col) {
    if (!line.window->scroll_ok) return outcome::stopped_at_corner;
    if ((line.window->flags & W_RIGHT_EDGE) && !cur_term->flag("msgr")) _attroff();
    write_cell(line, col);
    if ((line.window->flags & W_FULL_SCREEN) && line.window != curscr) scroll(curscr);
    last_row = line.window->beg_row + line.window->cur_row;
    last_col = line.window->beg_col + line.window->cur_col;
    line.finished = true;
    return outcome::done;
}

bool is_corner(const line_update& line, int col) {
    const WINDOW* window = line.window;
    if (line.row == screen_lines() - 1 && line.start + col == screen_cols() - 1) return true;
    return (window->flags & W_BOTTOM) && line.from == window->line.back() && col == window->cols - 1;
}

// Writes differing cells from here on, up to the next equal one.
outcome write_run(line_update& line, int& col) {
    go_to(line.row, line.start + col);
    for (; col <= line.last && line.differs(col); col++) {
        if (line.last_text >= 0 && col >= line.last_text && line.from[col] == BLANK &&
            clear_to_end(line, col))
            return outcome::done;
        if (is_corner(line, col)) return write_corner(line, col);
        write_cell(line, col);
    }
    if (last_col >= screen_cols() && cur_term->flag("am")) {
        last_row++;
        last_col = 0;
        if (cur_term->flag("xenl")) {
            // The cursor waits on the margin and would wrap with the next character.
            _putchar('\n');
            _putchar('\r');
        }
    }
    return outcome::done;
}

outcome makech(WINDOW* window, int row) {
    line_update line{.window = window, .redraw = window == curscr, .row = window->beg_row + row};
    line.start = window->beg_col - (line.redraw ? 0 : _curscr_offset);
    line.first = std::max({window->first_changed[row] - window->col_offset, 0, -line.start});
    line.last = std::min(
        {window->last_changed[row] - window->col_offset, window->cols - 1, screen_cols() - 1 - line.start});
    if (line.first > line.last || line.row < 0 || line.row >= curscr->lines) return outcome::done;
    line.from = window->line[row];
    line.shown = curscr->line[line.row] + line.start;
    bool can_clear = cur_term->str("el") && !line.redraw;
    line.last_text = can_clear ? last_not_blank(line.from, window->cols - 1) : -1;
    for (int col = line.first; col <= line.last && !line.finished; col++) {
        if (line.differs(col) && write_run(line, col) == outcome::stopped_at_corner)
            return outcome::stopped_at_corner;
    }
    return outcome::done;
}

// The window's own columns are up to date; what a shared line has changed beside them stays marked.
void reset_changes(WINDOW* window, int row) {
    int first = window->col_offset, end = window->col_offset + window->cols;
    std::int16_t& from = window->first_changed[row];
    std::int16_t& to = window->last_changed[row];
    if (from >= first && from < end) from = static_cast<std::int16_t>(end);
    if (to >= first && to < end) to = static_cast<std::int16_t>(first - 1);
    if (from > to) from = -1;
}

void place_cursor(WINDOW* window) {
    if (window == curscr) return;
    int row = window->beg_row + window->cur_row;
    int col = window->beg_col + window->cur_col - _curscr_offset;
    if (window->leave_ok) {
        row = last_row - window->beg_row;
        col = last_col - window->beg_col;
        bool inside = row >= 0 && row < window->lines && col >= 0 && col < window->cols;
        window->cur_row = static_cast<std::int16_t>(inside ? row : 0);
        window->cur_col = static_cast<std::int16_t>(inside ? col : 0);
        row = last_row;
        col = last_col;
    }
    curscr->cur_row = static_cast<std::int16_t>(row);
    curscr->cur_col = static_cast<std::int16_t>(col);
}

int refresh_lines(WINDOW* window, int lines) {
    if (_batched || _no_output || !window || !curscr) return 1;
    if (_endwin) enter_screen_mode();
    if (std::exchange(_screen_lost, false)) {
        if (covers_screen(window)) {
            curscr->clear_ok = true;
        } else {
            wrefresh(curscr);
        }
    }
    _win = window;
    clear_terminal(window);
    int result = 1;
    for (int row = 0; row < lines && result; row++) {
        if (window->first_changed[row] == -1) continue;
        if (makech(window, row) == outcome::stopped_at_corner) result = 0;
        if (result) reset_changes(window, row);
    }
    place_cursor(window);
    _win = nullptr;
    multi_putchar(0);
    std::fflush(stdout);
    return result;
}

}  // namespace

int wrefresh(WINDOW* window) {
    return refresh_lines(window, window ? window->lines : 0);
}

int wrefresh23(WINDOW* window) {
    bool reaches_last_line = window->beg_row + window->lines > LINES - 1;
    return refresh_lines(window, window->lines - (reaches_last_line ? 1 : 0));
}

void domvcur(int from_row, int from_col, int to_row, int to_col) {
    if (curscr->attrs && !cur_term->flag("msgr") && curscr->attrs != A_ALTCHARSET) _attroff();
    mvcur(from_row, from_col, to_row, to_col);
}

void move_terminal_cursor(int row, int col) {
    go_to(row, col);
}

void record_cursor(int row, int col) {
    last_row = row;
    last_col = col;
    curscr->cur_row = static_cast<std::int16_t>(row);
    curscr->cur_col = static_cast<std::int16_t>(col);
}

void settle_cursor() {
    if (_batched || _no_output || _endwin || !curscr) return;
    if (last_row == curscr->cur_row && last_col == curscr->cur_col) return;
    _win = curscr;
    go_to(curscr->cur_row, curscr->cur_col);
    _win = nullptr;
    multi_putchar(0);
    std::fflush(stdout);
}

void crefresh(int row, int col) {
    if (_batched || !curscr) return;
    go_to(row, col);
    record_cursor(row, col);
    multi_putchar(0);
    std::fflush(stdout);
}
