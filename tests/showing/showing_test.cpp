// DISPLAY, CLEAR, BOX, REFRESH, prompts, options and review areas, as they stand on a terminal.
#include "tests/showing/showing.h"

using namespace keys;

TEST(showing, display_places_aligns_and_cuts) {
    const screen_program program(R"(
        FIELD n PIC s999.99  word PIC X(30)  mask1 PIC X(9)  nil PIC 9  k PIC X
        PROCEDURE main
            SET n = -12.5  SET word = "abcdefghijklmnopqrstuvwxyz"  SET mask1 = "ZZ9.9CR"
            DISPLAY "bold" @ 1,3 BOLD  DISPLAY "inverse" @ 1,9 INVERSE
            DISPLAY "ends" @ 2,10 RIGHT-COORDINATE "!"  DISPLAY "mid" @ 2,20 CENTRE-COORDINATE "?"
            DISPLAY n @ 3,1 PIC mask1
            DISPLAY n / nil @ 4,1 PIC 999
            DISPLAY word @ 5,76
            DISPLAY word @ 6,1 PIC X(3)
            DISPLAY "label" @ 7,1 BACKGROUND  DISPLAY "     " @ 7,1 BACKGROUND
            ACCEPT k @ 9,1
        END-PROCEDURE)");
    terminal user = program.start();
    // RIGHT-COORDINATE ends its text at the column given: "ends" fills 7 to 10. CENTRE-COORDINATE
    // puts the middle there: "mid" fills 19 to 21 around 20. What follows in the same DISPLAY is
    // joined on. The mask turns -12.5 into " 12.5CR", a division by zero fills the picture with
    // question marks, and from column 76 five letters fit into 80 columns. Five blanks wipe out
    // "label", so row 7 is empty.
    expect_rows(user, 1,
                {"  bold  inverse", "      ends!       mid?", " 12.5CR", "???",
                 std::string(75, ' ') + "abcde", "abc", ""});
    // at() counts from 0, so row 1, column 3 of the program is 0, 2 here.
    EXPECT_TRUE(user.at(0, 2).bold);
    EXPECT_TRUE(user.at(0, 8).reverse);
}

TEST(showing, clear_takes_data_rows_rectangles_or_everything) {
    const screen_program program(R"(
        FIELD k PIC X  i PIC 9  n PIC 999
        PROCEDURE main
            FOR i = 1 TO 5  DISPLAY "left" @ i,1  DISPLAY "right" @ i,10  END-FOR
            BOX @ 7,1 TO @ 9,4
            BOX-CHARACTER BOX-TOP + BOX-RIGHT @ 8,1
            BOX-CHARACTER BOX-LEFT + BOX-RIGHT + BOX-BOTTOM @ 8,6
            CLEAR LINE 1
            CLEAR @ 2,1 TO @ 3,5
            CLEAR @ 4,10 TO @ 5,20 ABSOLUTE-COORDINATES
            DO hold-on
            DISPLAY "stays" @ 1,1 BACKGROUND  DISPLAY i @ 1,12 RIGHT-COORDINATE PIC 999
            SET n = 100  DISPLAY "goes" @ 1,20 str(n) "too"  SET n = 1
            DO hold-on
            CLEAR DATA
            DO hold-on
            CLEAR
            DISPLAY "alone" @ 2,1 BACKGROUND
            DO hold-on
        END-PROCEDURE
        PROCEDURE hold-on ACCEPT k @ 20,1 OPTIONAL END-PROCEDURE)");
    terminal user = program.start();
    // CLEAR @ 2,1 TO @ 3,5 includes its last row, so "left" goes from rows 2 and 3. With
    // ABSOLUTE-COORDINATES the far corner is left out: 4,10 to 5,20 clears row 4 only, and row 5
    // keeps "right". A box character joins the line it falls on: top and right on the left side of
    // the box make "├", while the one at column 6 stands alone as "┬".
    expect_rows(
        user, 1,
        {"", "         right", "         right", "left", "left     right", "", "┌──┐", "├  │ ┬", "└──┘"});
    user.type(enter);
    // The loop leaves i at 6, shown as 006 in columns 10 to 12. The text with str(n) keeps the 100
    // it was displayed with, though n is 1 by now.
    expect_rows(user, 1, {"stays    006       goes100too"});
    user.type(enter);
    // CLEAR DATA takes whatever was displayed without BACKGROUND, here both the number and the
    // joined text.
    expect_rows(user, 1, {"stays"});
    user.type(enter);
    // A plain CLEAR takes the background too, and with it the rest of the box and the rows left
    // from the loop.
    expect_rows(user, 1, {"", "alone", "", "", "", "", "", "", ""});
}

TEST(showing, prompts_stand_beside_their_fields_or_where_they_are_put) {
    const screen_program program(R"(
        FIELD a PIC X(3)  b PIC X(3)  c PIC X(3)  d PIC 99
        SCREEN main ALLOW entry
        DETAIL
            ACCEPT a @ 1,31 TITLE "Customer"
            ACCEPT b @ 2,6 TITLE "Description"
            ACCEPT c @ 4,10 TITLE "Above" @ 3,10
            DISPLAY d @ 5,10 TITLE "Total"
            ACCEPT d @ 6,10 TITLE "Hidden" SUPPRESS
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = program.start();
    // A prompt ends two columns before its field, with one blank between: "Customer" fills 22 to
    // 29 for a field at 31. Before column 6 there is room for four letters, so "Description" is
    // cut to "Desc". A position after the title puts it just there, and SUPPRESS leaves the last
    // row empty.
    expect_rows(user, 1, {std::string(21, ' ') + "Customer", "Desc", "         Above", "", "   Total", ""});
}

// A field that doesn't apply to the next record mustn't go on showing the last one's value.
TEST(showing, refresh_shows_fields_as_their_conditions_say) {
    // RE-ENTER asks for k again, so each key typed runs the validations once more on the same
    // record: shown flips between 1 and 0 while n counts up.
    const screen_program program(R"(
        FIELD shown PIC 9  n PIC 99  long-text PIC X(20)  k PIC X
        SCREEN main ALLOW entry-once
        DETAIL
            ACCEPT k @ 1,1 OPTIONAL
                VALIDATIONS
                    SET shown = 1 - shown  SET n += 1  SET long-text = "abcdefghij"
                    REFRESH DATA
                    RE-ENTER
                END-VALIDATIONS
            ACCEPT n @ 2,1 WHEN shown
            ACCEPT n @ 2,4 WHEN shown READ-ONLY
            ACCEPT n @ 2,7 WHEN shown SHOW-VALUE
            ACCEPT n @ 2,10 WHEN shown NO-CLEAR
            ACCEPT n @ 2,13 BLANK
            ACCEPT long-text @ 3,1 PIC X(4)
            ACCEPT n @ 3,12 TITLE "Count"
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = program.start();
    user.wait_for("Count");
    user.type("x\r");
    // First round: shown is 1 and n is 1, so the four conditional fields have their value. The
    // BLANK one at column 13 shows nothing.
    expect_rows(user, 2, {" 1  1  1  1", "abcd Count  1"});
    user.type("y\r");
    // Second round: shown is 0 and n is 2. The plain and the READ-ONLY field are emptied,
    // SHOW-VALUE shows the new 2 in spite of its condition, and NO-CLEAR keeps the old 1.
    expect_rows(user, 2, {"       2  1", "abcd Count  2"});
}

TEST(showing, a_review_area_scrolls_by_whole_lines_under_its_headings) {
    const screen_program program(R"(
        OBJECT codes TYPE INDEXED FILE "codes" RECORD code PIC X(3) END-RECORD KEY code UNIQUE
        PROCEDURE main  OPEN codes CREATE  DO listing  END-PROCEDURE
        SCREEN listing PRIMARY codes REVIEW OCCURS 2 BY 2 ALLOW entry
        BEFORE
            DISPLAY "below" @ 7,1
        DETAIL
            ACCEPT code @ 3,3 TITLE "Code"
            DISPLAY concat("of", code) @ 4,5
            CONFIRM AUTO END-CONFIRM
        END-SCREEN)");
    terminal user = program.start();
    user.wait_for("Code");
    user.type("eaa\rbb\rcc\r");
    user.wait_for("ofcc");
    // Each occurrence takes two lines, so the area covers rows 3 to 6. Once cc is in, the area has
    // moved on by whole occurrences: cc and its second line stand at the top and the next pair is
    // free for an entry. The heading in row 2 and the text in row 7 don't move.
    expect_rows(user, 2, {"  Code", "  cc", "    ofcc", "", "", "below"});
}

TEST(showing, options_get_a_hot_letter_and_one_width) {
    const screen_program program(R"(
        MENU main
        DETAIL
            OPTION "orders" @ 2,3  MESSAGE "one"
            OPTION "Debit && &credit" @ 3,3  MESSAGE "two"
            OPTION "Never" @ 4,3 WHEN 1 = 2  MESSAGE "three"
        END-MENU)");
    terminal user = program.start();
    // "orders" has no letter marked and gets its first one as a capital. In the second text &&
    // shows a single ampersand and the & before "credit" is not shown. An option whose condition
    // fails leaves its row empty.
    expect_rows(user, 2, {"  Orders", "  Debit & credit", ""});
    // "Debit & credit" has 14 characters from column 3 on, so it ends at index 15. The bar on the
    // shorter "Orders" has to reach just as far and no further.
    user.wait_until([&] { return user.at(1, 15).reverse && !user.at(1, 16).reverse; },
                    "a bar as wide as the widest");
}

TEST(showing, acknowledge_statements_share_a_window_that_wants_a_y) {
    const screen_program program(R"(
        PROCEDURE main
            ACKNOWLEDGE "First"  ACKNOWLEDGE "Second " 2
            MESSAGE "done"
        END-PROCEDURE)");
    terminal user = program.start();
    user.wait_for("Enter Y to acknowledge:");
    // Both texts stand in one window, the second right under the first, before anything has been
    // answered.
    EXPECT_EQ(user.find("Second").row, user.find("First").row + 1);
    // Neither n nor the keys of stop_all may close the window; "done" comes only after the y.
    user.type("n\r" + stop_all + "y\r");
    user.wait_for("done");
    // A row of -1 means that the text is nowhere on the screen.
    EXPECT_EQ(user.find("First").row, -1);
}

TEST(showing, an_acknowledge_window_breaks_long_lines_where_the_terminal_ends) {
    const screen_program program(R"(
        PROCEDURE main
            ACKNOWLEDGE "Invoice 123456 was paid twice: send the money back?" PROMPT "Yes, I have asked the customer myself"
            MESSAGE "done"
        END-PROCEDURE)");
    terminal user = program.start("main", {.cols = 40});
    // The finds below look only once, so the test first waits for the last word of the prompt.
    user.wait_for("myself");
    const int row = user.find("Invoice 123456 was paid twice: send").row;
    EXPECT_NE(user.find("Yes, I have asked the customer").row, -1) << user.screen();
    // Up to "send" the line has 35 characters. With "the" it would have 39, too many for a window
    // on 40 columns, so the break comes between these words and none is split.
    EXPECT_EQ(user.find("the money back?").row, row + 1) << user.screen();
    press(user, "y\r", "done");
}

TEST(showing, the_caller_of_a_missing_program_goes_on_after_the_report_also_on_a_narrow_terminal) {
    const screen_program program(R"(PROCEDURE main CALL "missing" MESSAGE "it goes on" END-PROCEDURE)");
    terminal user = program.start("main", {.rows = 15, .cols = 60});
    // Nothing is typed here, the call just waits for the report. The y then answers it, and
    // acknowledge() deals with the caller's own message.
    press(user, "", "Enter Y to acknowledge:");
    user.type("y\r");
    acknowledge(user, "it goes on");
    // The missing program costs the caller neither its next statement nor its exit status.
    EXPECT_EQ(user.wait_for_end(), 0);
}

TEST(showing, controls_and_bitmaps_are_made_once_and_then_told_their_changes) {
    const screen_program program(R"(
        FIELD paid PIC X  rush PIC 9  way PIC 9  k PIC X
        SCREEN main FORM-ENTRY ALLOW entry-once
        BEFORE
            DISPLAY BITMAP "logo" @ 10,2 TO @ 12,6 BACKGROUND NO-ASPECT-RATIO ABSOLUTE-COORDINATES
        DETAIL
            ACCEPT k @ 1,1
                VALIDATIONS
                    SET paid = "Y"  SET rush = 1  SET way = 2  REFRESH DATA
                    SET way = 1  REFRESH way
                    REFRESH PROMPTS
                    MESSAGE "shown"
                END-VALIDATIONS
            CHECK-BOX paid @ 2,5 TITLE "P&L"
            CHECK-BOX rush @ 3,5 TITLE "Rush" VALUES 7 1 READ-ONLY
            RADIO-BUTTON way @ 4,5 1 TITLE "Rail" 2 TITLE "Road"
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = start_with_journal(program);
    user.wait_for("k - ");
    press(user, "x\r", "shown");
    // Positions count from 0, so the bitmap at 10,2 is at 9,1, and it is 2x4 because its far
    // corner is left out. REFRESH DATA sends only changes: way = 2 takes the 800 from Rail and
    // gives it to Road, and way = 1 turns that round. Rush gets no line, since its value 1 is the
    // second of VALUES 7 1, the one for an empty box. REFRESH PROMPTS makes the bitmap anew but
    // none of the controls.
    EXPECT_EQ(program.run("cat journal"), R"(new 7 @9,1 2x4 110
new 13 @1,4 1x1 0 P&&L
new 13 @2,4 1x1 1000000 Rush
new 12 @3,4 1x1 0 Rail
new 12 @4,4 1x1 0 Road
set 12 @3,4 800
set 13 @1,4 800
set 12 @3,4 0
set 12 @4,4 800
set 12 @3,4 800
set 12 @4,4 0
new 7 @9,1 2x4 110
)");
}

TEST(showing, a_data_grid_has_its_prompts_as_headings_and_its_values_in_cells) {
    const screen_program program(R"(
        OBJECT cust TYPE INDEXED FILE "cust" RECORD code PIC 99 town PIC X(4) END-RECORD KEY code UNIQUE
        PROCEDURE main
            OPEN cust CREATE
            SET code = 1  SET town = "Ulm"  INSERT cust
            DO grid
        END-PROCEDURE
        SCREEN grid PRIMARY cust DATA-GRID OCCURS 3 ALLOW search
        DETAIL
            ACCEPT code @ 3,3 TITLE "Code"
            DISPLAY town @ 3,8 TITLE "Town"
        END-SCREEN)");
    terminal user = start_with_journal(program);
    user.wait_for("Find");
    // The program has to end first, so that the journal is complete when it is read.
    user.type(cancel);
    user.wait_for_end();
    // The "none" lines come from each wait for a key and are filtered out. The grid is four rows
    // high, the headings and three occurrences. Columns are placed within the grid: headings in
    // its row 0, the values of the first record in row 1.
    EXPECT_EQ(program.run("grep -v '^none' journal | head -6"), R"(new 10 @2,0 4x80 400000
new 11 @0,2 1x2 a2000 Code
new 11 @0,7 1x4 1082000 Town
set 10 @2,0 0
set 11 @1,2 a2000  1
set 11 @1,7 1082000 Ulm
)");
}
