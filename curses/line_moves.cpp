// Lines that have moved, as in a list that scrolls, are moved by the terminal instead of being sent again.
#include <algorithm>
#include <climits>
#include <memory>

#include "curses/internal.h"

namespace {

constexpr int cost_of_scrolling = 30;  // bytes, about

// How the lines from `top` to `bottom` have moved: up by `distance`, down when it is negative.
struct line_move {
    int top, bottom, distance = 0;
    int cost = INT_MAX;  // cells that differ afterwards
};

}  // namespace

static int differing_cells(const cell* line, const cell* other) {
    int count = 0;
    for (int col = 0; col < screen_cols(); col++) count += line[col] != (other ? other[col] : BLANK);
    return count;
}

// Stops counting at the limit.
static int cost_of(const line_move& move, const WINDOW* wanted, int limit) {
    int cost = 0;
    for (int row = move.top; row <= move.bottom && cost < limit; row++) {
        int from = row + move.distance;
        bool comes_in = from < move.top || from > move.bottom;
        cost += differing_cells(wanted->line[row], comes_in ? nullptr : curscr->line[from]);
    }
    return cost;
}

// Looks for the move that leaves the least to be sent; its distance is 0 when none pays.
static line_move find_move(const WINDOW* wanted) {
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

static void send_move(const line_move& move) {
    _attroff();
    int count = std::abs(move.distance);
    bool blank_below = true;
    for (int row = move.bottom + 1; row < screen_lines(); row++)
        blank_below = blank_below && !differing_cells(curscr->line[row], nullptr);
    const char* delete_line = cur_term->str("dl1");
    if (move.distance > 0 && blank_below && delete_line && *delete_line) {
        move_terminal_cursor(move.top, 0);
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
    _terminal_row = _terminal_col = 0;
}

static void move_shown_lines(const line_move& move) {
    auto top = curscr->line.begin() + move.top, end = curscr->line.begin() + move.bottom + 1;
    int count = std::abs(move.distance);
    std::rotate(top, move.distance > 0 ? top + count : end - count, end);
    auto first_new = move.distance > 0 ? end - count : top;
    for (auto line = first_new; line != first_new + count; ++line) std::fill_n(*line, curscr->cols, BLANK);
}

using owned_window = std::unique_ptr<WINDOW, void (*)(WINDOW*)>;

// The whole lines as they are to be, for the terminal moves whole lines. Of the window only what has changed
// counts: others may lie over the rest.
static owned_window wanted_screen(const WINDOW* window, int lines) {
    owned_window wanted(newwin(curscr->lines, curscr->cols, 0, 0), delwin);
    if (!wanted) return wanted;
    overwrite(curscr, wanted.get());
    for (int row = 0; row < lines; row++) {
        auto [first, last] = changed_cells(window, row);
        if (first > last) continue;
        std::copy(window->line[row] + first, window->line[row] + last + 1,
                  wanted->line[window->beg_row + row] + screen_col(window) + first);
    }
    return wanted;
}

static bool can_move_lines() {
    return cur_term->str("csr") && cur_term->str("ri") && cur_term->str("cup") && cur_term->str("home");
}

void scroll_moved_lines(const WINDOW* window, int lines) {
    auto changed = std::count_if(window->first_changed, window->first_changed + lines,
                                 [](std::int16_t first) { return first != -1; });
    if (changed < 3 || window == curscr || !can_move_lines()) return;
    owned_window wanted = wanted_screen(window, lines);
    if (!wanted) return;
    line_move move = find_move(wanted.get());
    if (!move.distance) return;
    send_move(move);
    move_shown_lines(move);
    for (int row = move.top; row <= move.bottom; row++) makech(wanted.get(), row);
}
