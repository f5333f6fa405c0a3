/*
 * Loads small sources, draws them with `show_scr` and compares three views of the result: the
 * kinds of object that own the cells, the text on the display and the look of its fields. The
 * fixture puts the fields `a` and `n` in front of each source given to `show`. Its field helpers
 * count rows and columns from 1 as the sources do, whereas `line`, `cell_at` and `rotate_field`
 * count from 0.
 */
#include "painter/screen/reading/unit_fixture.h"

namespace painter::screen {

namespace {

struct canvas : unit_test {
    static void show(const std::string& text) {
        load("field a pic x(5)  n pic s9(3)v9\n" + text + "\nend\n");
        show_scr();
    }
    static di_field* field_at(int row, int column) {
        return find_field(full_win, di_any_type, 0, row - 1, column - 1);
    }
    static bool reversed(int row, int column) {
        return field_at(row, column) && (field_at(row, column)->flags & di_fld_reverse);
    }
};

}  // namespace

TEST_F(canvas, shows_an_object_only_while_it_is_on_top_in_all_its_cells) {
    // 'new' covers the end of 'older', which therefore shows in none of its cells, and the border
    // is seen there instead.
    show("screen main box @1,1 to @3,12 display 'older' @1,2 'new' @1,5 'apart' @2,2");
    EXPECT_EQ(cells(1), "bbbbtttbbbbb");
    EXPECT_EQ(line(0), "    new");
    EXPECT_TRUE(reversed(1, 5));
    EXPECT_FALSE(reversed(2, 2));

    // Turns 'new' below 'older'. Its free last cell then belongs to the border again.
    rotate_field(0, 6);
    EXPECT_EQ(cells(1), "btttttbbbbbb");
    put_screen({line_object, 1});
    EXPECT_EQ(cell_at(0, 4), (canvas_cell{line_object, 1}));
    lift_object({line_object, 1});
    show_scr();
    EXPECT_EQ(line(0), " older");
    EXPECT_FALSE(reversed(1, 2));
}

TEST_F(canvas, lets_an_empty_field_be_seen) {
    show("screen main accept a @1,1");
    EXPECT_EQ(field_at(1, 1)->flags, di_fld_underline);
}

TEST_F(canvas, leaves_out_what_lies_beyond_it) {
    show("screen main display 'edge' @1,131 'low' @23,1 'far' @2,133 'cut off' @3,78 accept a @0,7");
    // Two of the four letters fit before the edge at column 132.
    EXPECT_EQ(cells(1), std::string(130, ' ') + "tt");
    EXPECT_EQ(cells(2) + cells(23), "");
    // The display ends sooner than the canvas, so three letters are left.
    EXPECT_EQ(line(2), std::string(77, ' ') + "cut");
    // The field on row 0 has no cells but is still an object of the unit.
    EXPECT_EQ(painted.sfld.size(), 1u);
}

TEST_F(canvas, keeps_the_colon_of_a_label_in_its_column) {
    show("screen main display 'Name   :  ' @1,10 'a : b' @2,1");
    // Three blanks are dropped before the colon, so the text starts three columns later.
    EXPECT_EQ(line(0), std::string(12, ' ') + "Name:");
    EXPECT_EQ(line(1), "a : b");
    length_on = true;
    show_scr();
    EXPECT_EQ(line(0), std::string(9, ' ') + "Name   :");
}

TEST_F(canvas, makes_options_equally_wide) {
    const std::string options = " option 'One' @1,1 option 'Longest' @2,1 option Concat('a', 'b') @3,1";
    show("menu main" + options);
    // As wide as 'Longest'; the Concat, whose text is longer, isn't counted. The cells still
    // follow the option's own text.
    EXPECT_EQ(field_at(1, 1)->width, 7);
    EXPECT_EQ(cells(1), "ooo");
    show("menu main button-size -1" + options);
    EXPECT_EQ(field_at(1, 1)->width, 3);
    show("menu main button-size 4" + options);
    EXPECT_EQ(line(1), "Long");
    EXPECT_EQ(cells(1), "oooo");
    // Highlighted because four cells can't hold all seven letters.
    EXPECT_TRUE(reversed(2, 1));
}

TEST_F(canvas, repeats_pictures_in_a_review_area) {
    show_pic = true;
    show(
        "screen main window @1,1 to @9,30 relative to @3,1 review occurs 2 by 2 "
        "accept a @1,2 display n @2,2 accept a @6,2");
    // The second entry lies two lines below the first: the field is repeated as underscores, the
    // displayed `n` as its picture. The field on row 6 is outside the area and appears once.
    EXPECT_EQ((std::vector{line(2), line(3), line(4), line(5), line(7), line(9)}),
              (std::vector<std::string>{" XXXXX", " S999.9", " _____", " S999.9", " XXXXX", ""}));
}

TEST_F(canvas, keeps_other_units_as_a_background) {
    second = true;
    load(
        "field a pic x(5) screen one review occurs 2 display 'kept' @1,5 accept a @2,2 before display 'x' "
        "@9,9 end");
    load("screen two display 'stops here' @1,2 end");
    second = false;
    show("screen main display 'own' @9,9");
    // 'stops here' ends at the first cell that 'kept' has taken.
    EXPECT_EQ(line(0), " stokept");
    EXPECT_EQ(line(1), " _____");
    EXPECT_EQ(cells(1), "");
    // The background's 'x' lies beneath 'own'.
    EXPECT_TRUE(reversed(9, 9));
    clear_background();
    show_scr();
    EXPECT_EQ(line(0), "");
}

// Or the field that covers a part of the text would take the border's cell away with it.
TEST_F(canvas, keeps_the_background_out_of_its_borders) {
    second = true;
    load("screen one display 'a long text' @2,1 end");
    second = false;
    show("screen main box @1,4 to @3,20 display 'x' @2,8");
    // The border splits the text in two runs. 'x' falls on the second, which vanishes whole, while
    // "a l" in front of the border stays.
    EXPECT_EQ(line(1), "a l    x");
}

}  // namespace painter::screen
