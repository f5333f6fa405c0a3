// Brings the terminal up to date with a window: only cells that differ from curscr, the image of what the
// terminal shows, are sent, and all of a refresh in one write.
#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstring>
#include <memory>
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

// --- Lines that have moved, as in a list that scrolls, are moved by the terminal ---

constexpr int cost_of_scrolling = 30;  // bytes, about

// How the lines from `top` to `bottom` have moved: up by `distance`, down when it is negative.
struct line_move {
    int top, bottom, distance = 0;
    int cost = INT_MAX;  // cells that differ afterwards
};

int differing_cells(const cell* line, const cell* other) {
    int count = 0;
    for (int col = 0; col < screen_cols(); col++) count += line[col] != (other ? other[col] : BLANK);
    return count;
}

// Stops counting at the limit.
int cost_of(const line_move& move, const WINDOW* wanted, int limit) {
    int cost = 0;
    for (int row = move.top; row <= move.bottom && cost < limit; row++) {
        int from = row + move.distance;
        bool comes_in = from < move.top || from > move.bottom;
        cost += differing_cells(wanted->line[row], comes_in ? nullptr : curscr->line[from]);
    }
    return cost;
}

// Looks for the move that leaves the least to be sent; its distance is 0 when none pays.
line_move find_move(const WINDOW* wanted) {
    int lines = screen_lines();
    line_move range{.top = 0, .bottom = lines - 1};
    auto unchanged = [wanted](int row) { return !differing_cells(wanted->line[row], curscr->line[row]); };
    while (range.top < lines && unchanged(range.top)) range.top++;
    while (range.bottom > range.top && unchanged(range.bottom)) range.bottom--;
    if (range.bottom - range.top < 2) return range;
    line_move best = range;
    best.cost = cost_of(range, wanted, INT_MAX) - cost_of_scrolling;
    for (int distance = range.top - range.bottom; distance <= range.bottom - range.top; distance++) {
        line_move move{range.top, range.bottom, distance};
        move.cost = cost_of(move, wanted, best.cost);
        if (distance && move.cost < best.cost) best = move;
    }
    return best;
}

void send_move(const line_move& move) {
    _attroff();
    int count = std::abs(move.distance);
    bool blank_below = true;
    for (int row = move.bottom + 1; row < screen_lines(); row++)
        blank_below = blank_below && !differing_cells(curscr->line[row], nullptr);
    const char* delete_line = cur_term->str("dl1");
    if (move.distance > 0 && blank_below && delete_line && *delete_line) {
        go_to(move.top, 0);
        const char* several = count > 1 ? cur_term->str("dl") : nullptr;
        if (several) return put_string(tparm(several, {count}).c_str());
        while (count-- > 0) put_string(delete_line);
        return;
    }
    const char* region = cur_term->str("csr");
    put_string(tparm(region, {move.top, move.bottom}).c_str());
    put_string(tparm(cur_term->str("cup"), {move.distance > 0 ? move.bottom : move.top, 0}).c_str());
    while (count-- > 0) put_string(move.distance > 0 ? "\n" : cur_term->str("ri"));
    put_string(tparm(region, {0, screen_lines() - 1}).c_str());
    put_string(cur_term->str("home"));
    last_row = last_col = 0;
}

void move_shown_lines(const line_move& move) {
    auto top = curscr->line.begin() + move.top, end = curscr->line.begin() + move.bottom + 1;
    int count = std::abs(move.distance);
    std::rotate(top, move.distance > 0 ? top + count : end - count, end);
    auto first_new = move.distance > 0 ? end - count : top;
    for (auto line = first_new; line != first_new + count; ++line) std::fill_n(*line, curscr->cols, BLANK);
}

bool can_move_lines() {
    return cur_term->str("csr") && cur_term->str("ri") && cur_term->str("cup") && cur_term->str("home");
}

void scroll_moved_lines(const WINDOW* window, int lines) {
    auto changed = std::count_if(window->first_changed, window->first_changed + lines,
                                 [](std::int16_t first) { return first != -1; });
    if (changed < 3 || window == curscr || !can_move_lines()) return;
    // The whole lines as they are to be, for the terminal moves whole lines.
    std::unique_ptr<WINDOW, void (*)(WINDOW*)> wanted(newwin(curscr->lines, curscr->cols, 0, 0), delwin);
    if (!wanted) return;
    overwrite(curscr, wanted.get());
    overwrite(window, wanted.get());
    line_move move = find_move(wanted.get());
    if (!move.distance) return;
    send_move(move);
    move_shown_lines(move);
    for (int row = move.top; row <= move.bottom; row++) makech(wanted.get(), row);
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
    scroll_moved_lines(window, lines);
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
