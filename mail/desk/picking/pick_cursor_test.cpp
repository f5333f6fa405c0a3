#include "mail/desk/picking/pick_cursor.h"

#include <gtest/gtest.h>

#include <string_view>

static void press(pick_cursor& grid, char key) {
    if (key == 'u') grid.up();
    if (key == 'd') grid.down();
    if (key == 'l') grid.left();
    if (key == 'r') grid.right();
}

TEST(pick_cursor, steps_wrap_within_the_page_and_turn_it_at_its_sides) {
    const struct {
        int count;
        std::string_view keys;
        int current, first;
    } cases[] = {
        {3, "ddd", 0, 0},  {3, "u", 2, 0},     {3, "r", 1, 0},       {3, "rrr", 2, 0},    {12, "r", 10, 0},
        {12, "rr", 1, 0},  {12, "ru", 11, 0},  {12, "ddl", 11, 0},   {12, "dddl", 2, 0},  {25, "rr", 5, 5},
        {25, "rrl", 0, 0}, {25, "rrrr", 6, 5}, {45, "rrrr", 25, 25}, {45, "rrrrl", 5, 5}, {1, "udlr", 0, 0},
    };
    for (const auto& each : cases) {
        pick_cursor grid(10, 2, each.count);
        for (const char key : each.keys) press(grid, key);
        EXPECT_EQ(grid.current(), each.current) << each.count << ' ' << each.keys;
        EXPECT_EQ(grid.first(), each.first) << each.count << ' ' << each.keys;
    }
}
