/*
 * Runs tables of single keys and clicks through the pick grid, and a sequence of moves through a
 * scrolling list. Each grid case starts from a new grid, so its rows are independent. Clicks reach
 * the code through the global mouse position, which is set before each call. The list test instead
 * keeps one list throughout: what is drawn depends on what the drawing before left in it, so its
 * steps can't be reordered.
 */
#include "enquiry/common/picking/pick_grid.h"

#include <gtest/gtest.h>

#include "curses/curses.h"
#include "enquiry/common/picking/dictionary_lists.h"
#include "enquiry/common/picking/list_window.h"

TEST(pick_grid, the_arrows_wrap_in_a_column_and_turn_the_page_at_its_sides) {
    // On the right, 15 of 25 turns to 24, as item 24 begins another page. Of 24 items there is no
    // such page, so 15 wraps to 3 and a line down to 4. The empty grid must stay at 0.
    const struct {
        int count, from, key, to;
    } cases[] = {
        {30, 11, di_key_down, 0},   {30, 23, di_key_down, 12},  {30, 29, di_key_down, 24},
        {30, 0, di_key_up, 11},     {15, 12, di_key_up, 14},    {30, 24, di_key_up, 29},
        {30, 3, di_key_right, 15},  {25, 15, di_key_right, 24}, {24, 15, di_key_right, 4},
        {24, 23, di_key_right, 11}, {14, 5, di_key_right, 6},   {5, 4, di_key_right, 4},
        {30, 15, di_key_left, 3},   {30, 26, di_key_left, 0},   {24, 3, di_key_left, 14},
        {24, 0, di_key_left, 12},   {14, 5, di_key_left, 4},    {0, 0, di_key_up, 0},
    };
    for (const auto& [count, from, key, to] : cases) {
        pick_grid grid{count, from};
        // The arrows never look at the window, so none is needed here.
        EXPECT_TRUE(steer_grid(nullptr, grid, key));
        EXPECT_EQ(grid.current, to) << "key " << key << " at " << from << " of " << count;
    }
}

TEST(pick_grid, a_click_takes_an_item_or_a_page_only_where_there_is_one) {
    // The grid begins on row 2. From 25 the page shown starts at 24, so row 7 is item 29, while
    // row 8 would be 30 of 30 and changes nothing. Column 80 is just beyond the second column.
    const struct {
        int from, row, column, to;
    } cases[] = {
        {0, 2, 40, 12}, {0, 13, 39, 11}, {5, 14, 3, 5},   {5, 1, 3, 5},    {5, 3, 80, 5},  {5, 0, 77, 24},
        {5, 0, 70, 5},  {25, 0, 70, 0},  {25, 0, 77, 25}, {25, 3, 45, 25}, {25, 7, 3, 29}, {25, 8, 3, 25},
    };
    const di_window window;
    for (const auto& [from, row, column, to] : cases) {
        pick_grid grid{30, from};
        x_mouse_row = row;
        x_mouse_col = column;
        steer_grid(&window, grid, di_key_mouse_select);
        EXPECT_EQ(grid.current, to) << row << ',' << column << " from " << from;
    }
}

TEST(pick_grid, find_stops_at_the_first_name_that_is_not_below_or_at_the_last) {
    const std::vector<std::string> names{"cash", "cust", "dept"};
    EXPECT_EQ(nearest_name(names, "cu"), 1);
    // A text longer than a name is compared with the whole name, so "cash" is below "cashier".
    EXPECT_EQ(nearest_name(names, "cashier"), 1);
    EXPECT_EQ(nearest_name(names, "zz"), 2);
    EXPECT_EQ(nearest_name({}, "a"), 0);
}

TEST(list_window, draws_all_lines_after_a_scroll_and_else_only_the_two_that_changed) {
    list_window list{.row = 3, .lines = 3};
    int count = 7;
    const auto drawn = [&] {
        std::string lines;
        // `count` is captured by reference, so the smaller count set further down reaches the
        // drawing.
        disp_listw(list, count, false, [&](int row, int item) {
            lines += std::to_string(row) + ':' + std::to_string(item) + ' ';
        });
        return lines;
    };
    EXPECT_EQ(drawn(), "3:0 4:1 5:2 ");
    next_row(list, count);
    EXPECT_EQ(drawn(), "3:0 4:1 ");
    next_scr(list, count);
    // The page key went to 3 at the top of the window; one row back makes 2 both cursor and top,
    // so all lines are drawn.
    prev_row(list);
    EXPECT_EQ(drawn(), "3:2 4:3 5:4 ");
    next_scr(list, count);
    EXPECT_EQ(drawn(), "3:5 4:6 5:-1 ");
    next_scr(list, count);
    EXPECT_EQ(list.current, 6);
    count = 5;  // the items under the cursor are gone
    // The cursor comes back from 6 to 4 and the top follows it from 5, which leaves two lines
    // empty.
    EXPECT_EQ(drawn(), "3:4 4:-1 5:-1 ");
}
