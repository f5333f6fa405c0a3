/*
 * Checks where windows, fields and texts end up when they are defined, drawn over, cleared,
 * scrolled and destroyed. The three suites run on the same fixture, which gives the text of a
 * screen row through line(), the changes of screen width in widths and the number of full redraws
 * in redraws. Much of what is checked is global state of the display, such as _top_win, std_win
 * and must_backout. A test that sets a global itself has to put it back for those that follow.
 */
#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "tests/support/test_screen.h"

using windows = test_screen;
using fields = test_screen;
using texts = test_screen;

// The screen has 24 rows and the last is the message line, so a window ends at row 22 at the
// latest. At row 21 a height of 5 is cut to 23 - 21 = 2. Centring counts all 24 rows: (24 - 10) /
// 2 = 7. A window that starts off the screen is moved back until it fits, here to column 80 - 21 =
// 59.
TEST_F(windows, are_cut_centred_and_numbered_by_the_screen) {
    struct {
        int height, width, row, col;
        int expected_height, expected_row, expected_col;
    } const cases[] = {
        {30, 80, 0, 0, 23, 0, 0},     // never over the message line
        {10, 100, -1, -1, 10, 7, 0},  // centred
        {24, 40, -1, 5, 23, 0, 5},    // centred and cut
        {5, 10, 21, 3, 2, 21, 3},
        {1, 21, 24, 80, 1, 22, 59},  // made for a larger screen
    };
    for (const auto& c : cases) {
        di_window* window = define_window(nullptr, 0, c.height, c.width, c.row, c.col);
        EXPECT_EQ(window->height, c.expected_height);
        EXPECT_EQ(window->row, c.expected_row);
        EXPECT_EQ(window->col, c.expected_col);
        destroy_window(window);
    }
}

// Destroying the parent also destroys the child that was on top, so _top_win must fall back to
// main_win and neither pointer may be used afterwards.
TEST_F(windows, go_with_their_parent_and_the_standard_window_comes_back) {
    di_window* parent = define_window(nullptr, 0, 5, 20, 2, 2);
    di_window* child = define_window(parent, 0, 3, 10, 3, 3);
    activate_window(child);
    EXPECT_EQ(_top_win, child);
    disp_text(child, 0, 0, 0, "inside");
    destroy_window(parent);
    EXPECT_EQ(_top_win, main_win);
    EXPECT_EQ(main_win->children.size(), 1u);  // the message window

    di_window* standard = di_get_std_win();
    // Null stands for the standard window here, and drawing to null makes a new one.
    destroy_window(nullptr);
    EXPECT_EQ(std_win, nullptr);
    disp_text(nullptr, 0, 1, 0, "again");
    EXPECT_NE(std_win, nullptr);
    EXPECT_EQ(line(1), "again");
    (void)standard;

    // Ends the whole display, yet the next window that is defined starts it again.
    end_disp_int();
    EXPECT_EQ(main_win, nullptr);
    EXPECT_NE(define_window(nullptr, 0, 5, 5, 0, 0), nullptr);
}

// Both windows reach column 40 + 60 = 100, past the usual 80. The screen turns wide once, for the
// first of them, and the message window grows to 100, not to the full 132.
TEST_F(windows, beyond_the_screen_make_it_wide_until_the_last_is_gone) {
    DISP_WCOLS = 132;
    di_window* first = define_window(nullptr, 0, 5, 60, 0, 40);
    di_window* second = define_window(nullptr, 0, 5, 60, 6, 40);
    EXPECT_EQ(widths, "W");
    EXPECT_EQ(_msg_win->width, 100);
    destroy_window(first);
    EXPECT_EQ(widths, "W");
    destroy_window(second);
    EXPECT_EQ(widths, "WN");
    // This global outlives the test, so the width is put back by hand.
    DISP_WCOLS = 80;
}

TEST_F(windows, beside_the_standard_one_have_the_screen_drawn_again) {
    activate_window(nullptr);
    di_window* inside = define_window(std_win, 0, 3, 10, 3, 3);
    di_window* beside = define_window(main_win, 0, 3, 10, 8, 3);
    // The numbers are running totals, so the order of the rows counts. Moving between the standard
    // window, its child and the message window costs nothing. Each move to the window beside them
    // adds one redraw, the way back none.
    const std::pair<di_window*, int> cases[] = {{inside, 0}, {std_win, 0}, {_msg_win, 0}, {std_win, 0},
                                                {beside, 1}, {std_win, 1}, {beside, 2},   {inside, 2}};
    for (const auto& [window, drawn] : cases) {
        activate_window(window);
        EXPECT_EQ(redraws, drawn);
        EXPECT_EQ(_top_win, window);
    }
}

// The tag is made of the last directory, the file name without its extension, and the name that is
// passed.
TEST_F(windows, get_a_tag_from_the_program_path) {
    di_window* window = define_window(nullptr, 0, 5, 5, 0, 0);
    di_window_tag(window, "/usr/app/stock/entry.op6", "main");
    EXPECT_EQ(window->tag, "stock/entry/main");
}

// While the request stands, input returns at once with the cancel key. Destroying a window that
// has the flag takes the request back, which the two globals show.
TEST_F(windows, end_a_stop_all_request_when_they_say_so) {
    di_window* window = define_window(nullptr, di_win_ends_stop_all, 5, 5, 0, 0);
    di_request_stop_all();
    char text[10] = "";
    EXPECT_EQ(di_input(window, 0, 0, 0, text, 5), di_key_cancel);
    destroy_window(window);
    EXPECT_EQ(must_backout, 0);
    EXPECT_EQ(_no_output, 0);
}

TEST_F(fields, are_used_again_or_replaced_when_a_screen_is_defined_again) {
    di_window* window = define_window(nullptr, 0, 10, 60, 0, 0);
    const auto define = [&](di_field_type type, int row, int col, int width, std::uint32_t flags = 0) {
        return define_field(type, window, 0, flags, 1, width, row, col);
    };
    // Covers columns 10 to 17. The same place and size give the same field back, a neighbour at 18
    // leaves it alone, and a text over 14 to 21 touches both, so both go and one field is left.
    di_field* text = define(di_text_field, 1, 10, 8);
    EXPECT_EQ(define(di_text_field, 1, 10, 8), text);
    EXPECT_EQ(window->fields.size(), 1u);
    define(di_text_field, 1, 18, 4);  // beside it
    EXPECT_EQ(window->fields.size(), 2u);
    define(di_text_field, 1, 14, 8);  // over both halves
    EXPECT_EQ(window->fields.size(), 1u);

    di_field* input = define(di_input_field, 1, 14, 8);
    EXPECT_EQ(window->fields.size(), 1u);
    // An input takes the place of a text, but a text defined exactly over an input gives back the
    // input with its type unchanged.
    EXPECT_EQ(define(di_text_field, 1, 14, 8), input);
    EXPECT_EQ(input->type, di_input_field);
    EXPECT_EQ(define_field(di_input_field, window, 'x', 0, 1, 8, 1, 14), input);
    // The input already has the key x, so another key must win over it. The check is on the key,
    // not on whether the field is the same one.
    EXPECT_EQ(define_field(di_input_field, window, 'y', 0, 1, 8, 1, 14)->key, 'y');

    define_field_ex(di_text_field, window, 0, 0, 1, 5, 3, 0, 100, 0, 0);
    EXPECT_EQ(window->fields.back()->size_percent, 0);

    const auto button = [&](di_key key) { return define_field(di_button_field, window, key, 0, 1, 6, 5, 0); };
    EXPECT_EQ(button('a'), button('a'));
    EXPECT_EQ(button('b')->key, 'b');
}

// With right alignment the given column is the last one of the field: 40 - 20 + 1 = 21. Centred,
// half the width rounded down goes to its left: 40 - 10 = 30 and 10 - 2 = 8.
TEST_F(fields, are_aligned_at_their_column) {
    di_window* window = define_window(nullptr, 0, 10, 80, 0, 0);
    const auto col = [&](std::uint32_t flags, int width, int at) {
        return define_field(di_text_field, window, 0, di_fld_aligned | flags, 1, width, 1, at)->col;
    };
    EXPECT_EQ(col(di_fld_right, 20, 40), 21);
    EXPECT_EQ(col(di_fld_centred, 20, 40), 30);
    EXPECT_EQ(col(di_fld_centred, 5, 10), 8);
    // Ending at column 9, a width of 20 would start at -10. The part off the window is cut, which
    // leaves columns 0 to 9.
    di_field* cut = define_field(di_text_field, window, 0, di_fld_aligned | di_fld_right, 1, 20, 2, 9);
    EXPECT_EQ(cut->col, 0);
    EXPECT_EQ(cut->width, 10);
}

TEST_F(fields, are_found_by_key_last_defined_first) {
    di_window* window = define_window(nullptr, 0, 10, 80, 0, 0);
    di_field* first = define_field(di_button_field, window, 7, 0, 1, 5, 1, 0);
    di_field* second = define_field(di_button_field, window, 7, 0, 1, 5, 2, 0);
    define_field(di_button_field, window, 8, 0, 1, 5, 3, 0);
    // Without a position the field defined last wins. A position that fits picks its own field,
    // and one that fits none falls back to the last with that key. Key 0 has no such fallback, so
    // the result is null.
    EXPECT_EQ(find_field(window, di_any_type, 7, -1, -1), second);
    EXPECT_EQ(find_field(window, di_button_field, 7, 1, 0), first);
    EXPECT_EQ(find_field(window, di_button_field, 7, 9, 9), second);
    EXPECT_EQ(find_field(window, di_button_field, 0, 9, 9), nullptr);
}

TEST_F(fields, below_the_last_row_land_on_the_message_line) {
    disp_text(nullptr, 0, 24, 3, "last line");
    EXPECT_EQ(line(23), "   last line");
}

// A line feed goes on at column 0 of the next row, not below the start of the text. Position -1,
// -1 means the cursor, so C lands right behind B.
TEST_F(texts, follow_the_cursor_over_lines_and_tabs) {
    di_window* window = define_window(nullptr, 0, 10, 80, 0, 0);
    disp_text(window, 0, 2, 5, "A\nB");
    EXPECT_EQ(line(2), "     A");
    EXPECT_EQ(line(3), "B");
    EXPECT_EQ(window->cursor_row, 3);
    EXPECT_EQ(window->cursor_col, 1);
    disp_text(window, 0, -1, -1, "C");
    EXPECT_EQ(line(3), "BC");
    disp_text(window, 0, 4, 1, "\tt");
    EXPECT_EQ(line(4), "     t");
    // With a given size the text ends at the line feed, though the field keeps the full width of
    // 5. Size 0 shows nothing at all.
    disp_text_sz(window, 0, 5, 0, "ab\ncd", 5);
    EXPECT_EQ(window->fields.back()->width, 5);
    EXPECT_EQ(line(5), "ab");
    disp_text_sz(window, 0, 6, 0, "ab", 0);
    EXPECT_EQ(line(6), "");
}

TEST_F(texts, are_as_wide_as_their_letters_and_cover_no_more) {
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    di_window* window = define_window(nullptr, 0, 10, 80, 0, 0);
    // Width is counted in screen columns, not in bytes or characters. The three Japanese
    // characters take two columns each, and the combining mark after the e takes none.
    const std::pair<const char*, int> cases[] = {{"Lodz", 4}, {"Łódź", 4}, {"日本語", 6}, {"Zoe\u0308", 3}};
    for (const auto& [text, width] : cases) {
        disp_clear(window);
        disp_text(window, 0, 2, 0, text);
        EXPECT_EQ(window->cursor_col, width) << text;
        disp_text(window, 0, 2, width, "|");
        // Had the first field been one column too wide, the bar would have replaced it and left a
        // single field.
        EXPECT_EQ(window->fields.size(), 2u) << text;
    }
}

// The blanks cover columns 10 to 19. The text in 10 to 15 lies wholly inside and goes, the one
// that starts at 18 reaches past the end and stays. The blanks make no field of their own but
// still move the cursor, to 10 + 10 = 20.
TEST_F(texts, of_blanks_clear_what_stands_there) {
    di_window* window = define_window(nullptr, 0, 10, 80, 0, 0);
    disp_text(window, 0, 4, 10, "inside");
    disp_text(window, 0, 4, 18, "reaches out");
    disp_text(window, 0, 4, 10, std::string(10, ' '));
    ASSERT_EQ(window->fields.size(), 1u);
    EXPECT_EQ(window->fields[0]->col, 18);
    EXPECT_EQ(window->cursor_col, 20);
}

// Smith has a field of 30 columns, but only blanks stand at column 15, so both texts stay. The
// heading has letters at column 12, so the new text removes it as a whole.
TEST_F(texts, lose_only_blanks_to_what_is_drawn_beside_them) {
    di_window* window = define_window(nullptr, 0, 10, 80, 0, 0);
    disp_text_ex(window, 0, 1, 5, "Smith", 30);
    disp_text(window, 0, 1, 15, "Leeds");
    EXPECT_EQ(line(1), "     Smith     Leeds");
    disp_text(window, 0, 2, 5, "A long heading");
    disp_text(window, 0, 2, 12, "new");
    EXPECT_EQ(line(2), "            new");
    {
        const scoped_value<char> utf_8(_multi_byte_data, 'M');
        disp_text_ex(window, 0, 4, 5, "Łódź", 30);
        // The name takes 4 columns but 7 bytes. Counted in bytes it would reach column 11, and the
        // text at 10 would wrongly remove it.
        disp_text(window, 0, 4, 10, "Leeds");
        EXPECT_NE(find_field(window, di_text_field, 0, 4, 5), nullptr);
    }

    di_field* input = define_field(di_input_field, window, 0, 0, 1, 20, 3, 5);
    activate_field(input, "typed");
    disp_text(window, 0, 3, 15, "over it");
    // A text drawn over the blank part of an input is a field of its own and must still be there
    // when the input is gone.
    destroy_field(input);
    EXPECT_EQ(line(3), "               over it");
}

// The first mode removes the label and leaves the input in place without its value, the second
// removes the input too.
TEST_F(texts, clearing_keeps_inputs_empty_or_destroys_them_by_mode) {
    di_window* window = define_window(nullptr, 0, 10, 80, 0, 0);
    di_field* input = define_field(di_input_field, window, 0, 0, 1, 8, 1, 10);
    activate_field(input, "value");
    disp_text(window, 0, 1, 0, "label");
    disp_clear_area(window, 0, 0, 5, 80, di_clear_texts);
    ASSERT_EQ(window->fields.size(), 1u);
    EXPECT_EQ(line(1), "");
    disp_clear_area(window, 0, 0, 5, 80, di_clear_all);
    EXPECT_TRUE(window->fields.empty());
}

TEST_F(texts, scroll_by_rows) {
    di_window* window = define_window(nullptr, 0, 15, 80, 0, 0);
    for (int row = 4; row <= 11; row++) disp_text(window, 0, row, 0, "row " + std::to_string(row));
    // Row 5 is lost, rows 6 to 10 move up by one and row 10 is left empty, while rows 4 and 11 lie
    // outside and stay. Scrolling back moves them down again but does not bring the old row 5
    // back.
    disp_scroll(window, 5, 10, 1);
    EXPECT_EQ(line(4), "row 4");
    EXPECT_EQ(line(5), "row 6");
    EXPECT_EQ(line(9), "row 10");
    EXPECT_EQ(line(10), "");
    EXPECT_EQ(line(11), "row 11");
    disp_scroll(window, 5, 10, 0);
    EXPECT_EQ(line(5), "");
    EXPECT_EQ(line(6), "row 6");
}
