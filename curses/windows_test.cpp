/*
 * Checks windows by their cells, cursor and change ranges after short sequences of calls, without
 * a refresh. Most steps build on the contents and cursor left by the step before, so their order
 * matters. The last test is separate: it checks which colours a cell's attributes select from a
 * table of pairs.
 */
#include <gtest/gtest.h>

#include <memory>

#include "curses/extras.h"
#include "curses/x11/x_window.h"
#include "lib/scoped_value.h"

using window_owner = std::unique_ptr<WINDOW, void (*)(WINDOW*)>;

// The owner calls delwin, which also frees subwindows that a test leaves behind.
static window_owner window(int lines, int cols, int row = 0, int col = 0) {
    return {newwin(lines, cols, row, col), delwin};
}

static std::string text(const WINDOW* from, int row) {
    std::string result;
    // The cast drops the attribute bits, so this compares characters alone.
    for (int col = 0; col < from->cols; col++) result += static_cast<char>(from->line[row][col]);
    return result;
}

namespace {

// Gives the terminal attributes for one scope. Going back to 0 matters because the tests for
// substituted characters expect a terminal without them.
struct attributes_of_terminal {
    explicit attributes_of_terminal(int attributes) { _avail_attrs = static_cast<std::uint16_t>(attributes); }
    ~attributes_of_terminal() { _avail_attrs = 0; }
};

}  // namespace

TEST(windows, cursor_moves_wrap_over_line_ends_but_stay_inside) {
    auto w = window(3, 10);
    const struct {
        int row, col, result, cur_row, cur_col;
    } cases[] = {{0, 10, 1, 1, 0}, {1, -1, 1, 0, 9}, {0, -1, 0, 0, 9}, {2, 10, 0, 0, 9}, {3, 0, 0, 0, 9}};
    // One window serves all the cases in order, so the refused moves must still show (0, 9) from
    // the second case.
    for (auto& one : cases) {
        EXPECT_EQ(wmove(w.get(), one.row, one.col), one.result);
        EXPECT_EQ(w->cur_row, one.cur_row);
        EXPECT_EQ(w->cur_col, one.cur_col);
    }
}

TEST(windows, characters_suit_the_terminal) {
    auto w = window(2, 10);
    wattrset(w.get(), A_UNDERLINE);
    waddstr(w.get(), "a b");
    wattrset(w.get(), A_REVERSE);
    // Without reverse video 'x' becomes a capital, 'Y' stays, the escape character becomes a blank
    // and 0xE9 passes unchanged.
    waddstr(w.get(), "xY\x1B\xE9");
    EXPECT_EQ(w->line[0][1], '_' | A_UNDERLINE);
    EXPECT_EQ(w->line[0][3], 'X' | A_REVERSE);
    EXPECT_EQ(w->line[0][5], ' ' | A_REVERSE);
    EXPECT_EQ(w->line[0][6], 0xE9 | A_REVERSE);

    attributes_of_terminal capable(A_UNDERLINE | A_REVERSE);
    wmove(w.get(), 0, 0);
    waddstr(w.get(), "x ");
    EXPECT_EQ(w->line[0][0], 'x' | A_REVERSE);
    wattrset(w.get(), 0);
    waddch(w.get(), -23);  // a negative character code
    EXPECT_EQ(w->line[0][2], 0xE9);
}

TEST(windows, control_characters_move_and_the_end_wraps_or_scrolls) {
    auto w = window(2, 10);
    // The return lets 'a' replace 'x', and the tab blanks 'b' on its way to column 8. After 'c'
    // two backspaces lead to column 7 for 'd', and the newline clears the 'c'. The second text
    // fills its line exactly, so the cursor wraps to the top.
    waddstr(w.get(), "xb\ra\tc\b\bd\nnext line!");
    EXPECT_EQ(text(w.get(), 0), "a      d  ");
    EXPECT_EQ(text(w.get(), 1), "next line!");
    EXPECT_EQ(w->cur_row, 0);
    EXPECT_EQ(scroll(w.get()), 0);
    w->scroll_ok = true;
    wmove(w.get(), 1, 9);
    // '?' replaces the last cell and the wrap scrolls, so "last" lands on a fresh line.
    waddstr(w.get(), "?last");
    EXPECT_EQ(text(w.get(), 0), "next line?");
    EXPECT_EQ(text(w.get(), 1), "last      ");
    EXPECT_EQ(scroll_down(w.get()), 1);
    EXPECT_EQ(text(w.get(), 1), "next line?");
}

TEST(windows, subwindows_share_cells_and_change_ranges) {
    auto w = window(4, 10, 5, 5);
    // This one starts a row above its parent; the next would end at column 16, past the parent's
    // 15.
    EXPECT_EQ(subwin(w.get(), 2, 4, 4, 6), nullptr);
    EXPECT_EQ(subwin(w.get(), 2, 4, 6, 12), nullptr);
    WINDOW* sub = subwin(w.get(), 2, 4, 6, 7);
    WINDOW* inner = subwin(sub, 1, 0, 7, 8);
    ASSERT_NE(inner, nullptr);
    EXPECT_EQ(inner->cols, 3);
    waddch(inner, 'x');
    EXPECT_EQ(w->line[2][3], 'x');
    // Counted in the owner's columns, although the character went in at column 0 of the inner
    // window.
    EXPECT_EQ(w->first_changed[2], 3);
    EXPECT_EQ(w->first_changed[1], -1);

    // The line with 'x' moves up to row 1. The subwindow has to follow, or its 'y' would land in
    // the removed line's storage.
    wmove(w.get(), 1, 0);
    wdeleteln(w.get());
    waddch(sub, 'y');
    EXPECT_EQ(text(w.get(), 1), "  yx      ");
    delwin(sub);
    EXPECT_EQ(text(w.get(), 1), "  yx      ");
}

TEST(windows, a_line_is_inserted_and_the_rest_cleared_in_windows_and_subwindows) {
    auto w = window(3, 4);
    waddstr(w.get(), "abcdefghijkl");
    WINDOW* inner = subwin(w.get(), 3, 2, 0, 1);
    const auto all = [&] { return text(w.get(), 0) + '|' + text(w.get(), 1) + '|' + text(w.get(), 2); };
    // Only columns 1 and 2 move down: "bc" and "fg" drop one line, "jk" is lost, and the outer
    // letters stay.
    winsertln(inner);
    EXPECT_EQ(all(), "a  d|ebch|ifgl");
    wmove(w.get(), 1, 2);
    winsertln(w.get());
    EXPECT_EQ(all(), "a  d|    |ebch");
    // The owner moved its line pointers, so this shows that the subwindow's were set again.
    EXPECT_EQ(text(inner, 2), "bc");
    wmove(w.get(), 0, 1);
    wclrtobot(w.get());
    EXPECT_EQ(all(), "a   |    |    ");
}

TEST(windows, overwrite_copies_what_both_cover) {
    auto from = window(3, 4, 1, 1), to = window(3, 4, 2, 3), beside = window(3, 4, 1, 5);
    for (int row = 0; row < 3; row++) waddstr(from.get(), std::string(4, static_cast<char>('1' + row)));
    overwrite(from.get(), to.get());
    EXPECT_EQ(text(to.get(), 0), "22  ");
    EXPECT_EQ(text(to.get(), 1), "33  ");
    EXPECT_EQ(text(to.get(), 2), "    ");
    EXPECT_EQ(to->last_changed[1], 1);
    // The source ends at column 4 and this window starts at 5: they touch but share nothing, so no
    // change may be marked.
    overwrite(from.get(), beside.get());
    EXPECT_EQ(beside->first_changed[0], -1);
}

TEST(x_colours, come_from_the_first_attribute_and_the_letters_of_marked_text_from_the_second) {
    std::array<colour_pair, slot_count> pairs{};
    // Each slot gets colours of its own, so a result shows which slot it came from.
    for (unsigned long slot = 0; slot < slot_count; slot++) pairs[slot] = {slot, 10 + slot};
    // Bold letters would vanish on the reverse background, so reverse with bold is expected to
    // give the plain reverse pair. Underline with bold takes the changed foreground, 10 +
    // slot_reverse.
    pairs[slot_bold].foreground = pairs[slot_reverse].background;  // invisible there
    const scoped_value colours(x_term.colours, pairs);
    const struct {
        int attributes;
        colour_pair expected;
    } cases[] = {{0, pairs[slot_normal]},
                 {A_BOLD, pairs[slot_bold]},
                 {A_DIM, pairs[slot_dim]},
                 {A_BLINK | A_DIM, pairs[slot_dim]},
                 {A_BLINK, pairs[slot_blinking]},
                 {A_ALTCHARSET | A_REVERSE | A_DIM, pairs[slot_box]},
                 {A_REVERSE | A_BOLD, pairs[slot_reverse]},
                 {A_REVERSE | A_DIM, {slot_dim, 10 + slot_reverse}},
                 {A_UNDERLINE | A_BOLD, {10 + slot_reverse, 10 + slot_underline}},
                 {A_UNDERLINE, pairs[slot_underline]}};
    for (const auto& one : cases)
        EXPECT_EQ(colours_of(static_cast<cell>('a' | one.attributes)), one.expected) << one.attributes;
}
