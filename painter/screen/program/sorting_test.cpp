/*
 * Loads one small unit after another, sorts it and compares the whole text that comes back, so
 * text lost or moved outside the sorted part shows as well. The units are put together from short
 * named pieces, which lets the expected text be read as the same pieces in another order. Several
 * pieces hold statements that are out of order inside, so a sort that reached into a block would
 * change them.
 */
#include "painter/screen/program/sorting.h"

#include <gtest/gtest.h>

#include "painter/screen/reading/unit_fixture.h"

namespace painter::screen {

namespace {

using enum sort_order;

struct sorting : unit_test {
    static std::string sorted(const std::string& unit, word_id kind, sort_order order) {
        load(unit);
        return sorted_text(kind, order);
    }
};

}  // namespace

// With by_row, equal rows go by column: c @1,2 comes before b @1,5, and a @3,1 is last. Statements
// that share a line get lines of their own when they move, but a line already in order comes back
// unchanged.
TEST_F(sorting, statements_move_with_what_follows_them_and_blocks_stay_whole) {
    const std::string a = "\taccept a @3,1\n", b = "\taccept b @1,5\n", c = "\taccept c @1,2\n";
    const std::string p = "accept p @5,40\n", q = "accept q @2,10\n", r = "accept r @8,11\n";
    const std::string x = "  display 'x' @2,1\n", y = "  display 'y' @1,30\n", box = "  box @1,2 to @5,9\n";
    // Belongs to the ACCEPT ahead of it, with the comment, the ACCEPT without a position and the
    // IF block. Inside the block p (row 5) stays ahead of q (row 2).
    const std::string follower = "// of a\n\taccept unplaced\n" + x + "if 1 = 1\n" + p + q + "end_if\n";
    const std::string checked = "accept v @9,1 validations\n" + x + y + "end_validations\n";
    const std::string optional = "#ifdef X\n" + p + q + "#endif\n";
    // Stays last with all behind it: r and q follow end_confirm and are not sorted either.
    const std::string confirm = "confirm auto\nconfirmed\n" + p + q + "end_confirm\n" + r + q;
    // An ACCEPT that is placed by W may not pass the #define of W. So `wide`, at @1,3, moves ahead
    // of p but stays behind d @9,1, whereas b, which has no use for W, does pass it.
    const std::string defining = "accept d @9,1\n#define W 3\n", wide = "accept w @1,W\n";
    const std::string frame = "box @1,1 to @24,80\n";
    const struct {
        word_id kind;
        sort_order order;
        std::string body, expected;
    } cases[] = {
        {kw_accept, by_row, "detail\n" + a + b + c, "detail\n" + c + b + a},
        {kw_accept, by_row, a + b + c, c + b + a},
        {kw_accept, by_column, p + q + r, q + r + p},
        {kw_accept, by_column, a + b + c, a + b + c},
        {kw_accept, by_row, a + follower + b, b + a + follower},
        {kw_accept, by_row, checked + b, b + checked},
        {kw_accept, by_row, a + optional + b + optional + c, c + b + optional + a + optional},
        {kw_accept, by_row, defining + b, b + defining},
        {kw_accept, by_row, a + b + defining + p + wide, b + a + defining + wide + p},
        {kw_accept, by_row, "before\n" + x + frame, "before\n" + frame + x},
        {kw_accept, by_row, a + b + confirm, b + a + confirm},
        {kw_accept, by_row, a + b + "#if X\nafter\n#endif\n", b + a + "#if X\nafter\n#endif\n"},
        {kw_display, by_column, "before\n" + x + y + box + "detail\n" + y + a + x + "after\n" + x + y,
         "before\n" + box + y + x + "detail\n" + x + y + a + "after\n" + x + y},
        {kw_accept, by_row, "detail accept a @3,1 accept b @1,1 after\n",
         "detail \naccept b @1,1 \naccept a @3,1 \nafter\n"},
        {kw_accept, by_row, "detail accept b @1,1 accept a @3,1\n", "detail accept b @1,1 accept a @3,1\n"},
    };
    for (const auto& [kind, order, body, expected] : cases)
        EXPECT_EQ(sorted("screen s\n" + body + "end_screen\n// rest\n", kind, order),
                  "screen s\n" + expected + "end_screen\n// rest\n");
}

// Sorting options moves high (row 8) ahead of low (row 9), and the lines below each go along.
// Sorting displays puts y before x in the menu itself, but x and y under low keep their order,
// since that option is a block of its own.
TEST_F(sorting, an_option_keeps_its_statements_and_gains_none) {
    const std::string x = "display 'x' @2,1\n", y = "display 'y' @1,1\n";
    const std::string low = "option 'low' @9,1\n" + x + y, high = "option 'high' @8,1\n\texit\n";
    const std::string menu = "menu m\n" + x + y + low + high + "end_menu\n";
    EXPECT_EQ(sorted(menu, kw_option, by_row), "menu m\n" + x + y + high + low + "end_menu\n");
    EXPECT_EQ(sorted(menu, kw_display, by_row), "menu m\n" + y + x + low + high + "end_menu\n");
}

}  // namespace painter::screen
