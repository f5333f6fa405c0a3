// Brings one line of the terminal up to date.
#include <algorithm>
#include <cstring>

#include "curses/internal.h"

namespace {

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

    bool differs(int col) const { return from[col] != (redraw ? BLANK : shown[col]); }
};

}  // namespace

static int last_not_blank(const cell* line, int last) {
    while (last > 0 && line[last] == BLANK) last--;
    return last;
}

// Clears to the end of the line when that spares more characters than it costs. What other windows show
// behind the changed range stays.
static bool clear_to_end(line_update& line, int col) {
    const char* el = cur_term->str("el");
    int old_text = last_not_blank(curscr->line[line.row], screen_cols() - 1) - line.start;
    int spared = old_text - std::max(line.last_text, col - 1);
    line.last_text = -1;
    if (spared < static_cast<int>(std::strlen(el)) || old_text > line.last) return false;
    if (!looks_same(BLANK)) _attroff();
    put_string(el);
    std::fill(line.shown + col, line.shown + old_text + 1, BLANK);
    return line.finished = true;
}

static void write_cell(line_update& line, int col) {
    cell character = line.from[col];
    if (!looks_same(character)) _attron(character & A_ATTRIBUTES);
    if (!line.redraw) line.shown[col] = character;
    // Some terminals start a new line behind a repeat that ends one column before the last.
    if (_terminal_col == (_are_wide ? WCOLS : COLS) - 2 && col < line.last && line.from[col + 1] != character)
        multi_putchar(0);
    multi_putchar(character);
    _terminal_col++;
}

static bool is_corner(const line_update& line, int col) {
    const WINDOW* window = line.window;
    if (line.row == screen_lines() - 1 && line.start + col == screen_cols() - 1) return true;
    return (window->flags & W_BOTTOM) && line.from == window->line.back() && col == window->cols - 1;
}

// The last cell of a window that scrolls when it is written.
static void write_scrolling_corner(line_update& line, int col) {
    if ((line.window->flags & W_RIGHT_EDGE) && !cur_term->flag("msgr")) _attroff();
    write_cell(line, col);
    if ((line.window->flags & W_FULL_SCREEN) && line.window != curscr) scroll(curscr);
    _terminal_row = line.window->beg_row + line.window->cur_row;
    _terminal_col = line.window->beg_col + line.window->cur_col;
    line.finished = true;
}

// Writes differing cells from here on, up to the next equal one. 0: the last is the screen's corner, which
// would scroll the screen.
static int write_run(line_update& line, int& col) {
    move_terminal_cursor(line.row, line.start + col);
    for (; col <= line.last && line.differs(col); col++) {
        bool may_clear = line.last_text >= 0 && col >= line.last_text && line.from[col] == BLANK;
        if (may_clear && clear_to_end(line, col)) return 1;
        if (is_corner(line, col)) {
            if (!line.window->scroll_ok) return 0;
            write_scrolling_corner(line, col);
            return 1;
        }
        write_cell(line, col);
    }
    leave_last_column();
    return 1;
}

void leave_last_column() {
    if (_terminal_col < screen_cols() || !cur_term->flag("am")) return;
    _terminal_row++;
    _terminal_col = 0;
    if (!cur_term->flag("xenl")) return;
    // The cursor waits on the margin and would wrap with the next character.
    _putchar('\n');
    _putchar('\r');
}

int screen_col(const WINDOW* window) {
    return window->beg_col - (window == curscr ? 0 : _curscr_offset);
}

cell_range changed_cells(const WINDOW* window, int row) {
    int screen_row = window->beg_row + row, start = screen_col(window);
    if (window->first_changed[row] == -1 || screen_row < 0 || screen_row >= curscr->lines) return {};
    return {std::max({window->first_changed[row] - window->col_offset, 0, -start}),
            std::min({window->last_changed[row] - window->col_offset, window->cols - 1,
                      screen_cols() - 1 - start})};
}

int makech(WINDOW* window, int row) {
    line_update line{.window = window, .redraw = window == curscr, .row = window->beg_row + row};
    line.start = screen_col(window);
    auto [first, last] = changed_cells(window, row);
    if (first > last) return 1;
    line.first = first;
    line.last = last;
    line.from = window->line[row];
    line.shown = curscr->line[line.row] + line.start;
    if (output_encoding() == character_output::data_is_utf8) {
        std::vector<cell> wanted(curscr->line[line.row], curscr->line[line.row] + curscr->cols);
        std::copy(line.from + line.first, line.from + line.last + 1,
                  wanted.begin() + line.start + line.first);
        if (has_multibyte_text(curscr->line[line.row]) || has_multibyte_text(wanted.data())) {
            update_multibyte_line(line.row, wanted.data(), line.redraw);
            return 1;
        }
    }
    bool can_clear = cur_term->str("el") && !line.redraw;
    line.last_text = can_clear ? last_not_blank(line.from, window->cols - 1) : -1;
    for (int col = line.first; col <= line.last && !line.finished; col++)
        if (line.differs(col) && !write_run(line, col)) return 0;
    return 1;
}
