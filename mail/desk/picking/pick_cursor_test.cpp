#include "mail/desk/picking/pick_cursor.h"

#include <gtest/gtest.h>

#include <string_view>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "mail/desk/picking/type_ahead.h"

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

TEST(type_ahead, finds_a_name_by_its_first_letters_in_any_case) {
    const scoped_value utf8(_multi_byte_data, 'M');
    constexpr std::string_view names[] = {"Baker", "Ψαράς", "Щукин", "山田"};
    for (const auto& [typed, index] : {std::pair{"bA", 0}, {"ψ", 1}, {"Ψα", 1}, {"щ", 2}, {"c", 1}}) {
        type_ahead letters;
        for (const char byte : std::string_view(typed)) letters.add(static_cast<unsigned char>(byte));
        EXPECT_EQ(letters.find(4, [&](int i) { return names[i]; }), index) << typed;
    }
}
