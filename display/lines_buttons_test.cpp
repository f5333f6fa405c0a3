/*
 * Draws boxes, lines and button labels into a small window and compares the cells with expected
 * text. The fixture installs a made-up terminal through cur_term and set_line_drawing, so the
 * tests need no real one. Since box_no_cross, cur_term and _avail_attrs are global, TearDown
 * resets them for the next test.
 */
#include <gtest/gtest.h>

#include <memory>

#include "curses/line_drawing.h"
#include "display/character/character.h"

namespace {

// A terminal whose glyphs are the letters of its description, or only those for single lines.
struct drawing : testing::Test {
    terminfo_entry terminal;
    std::unique_ptr<WINDOW, void (*)(WINDOW*)> window{newwin(5, 7, 0, 0), delwin};

    void use_glyphs(std::string_view letters) {
        // The string holds pairs of a line character's name and its glyph. With both the same, a
        // row reads as names: q is horizontal, x vertical, n a cross.
        std::string pairs;
        for (char letter : letters) pairs += {letter, letter};
        terminal.text("acs") = pairs;
        cur_term = &terminal;
        set_line_drawing();
        _avail_attrs = A_ATTRIBUTES & ~(A_LEFT_BORDER | A_DATA_AREA);
    }
    void SetUp() override { use_glyphs("`jklmnoqstuvwx~JKLMNQTUVWXabcdefghiABCDEFGHI"); }
    void TearDown() override {
        terminal.text("acs").reset();
        // Has to run while cur_term still points to the terminal, which ends with the fixture.
        set_line_drawing();
        cur_term = nullptr;
        _avail_attrs = 0;
        box_no_cross = 0;
    }
    std::string row(int number) const { return text_on_screen(window.get(), number, 0, 7); }
    void box(int top, int bottom, int left, int right, int style = 0) {
        di_curses_draw_box(window.get(), top, bottom, left, right, style);
    }
};

}  // namespace

TEST_F(drawing, lines_join_where_they_meet) {
    box(0, 4, 0, 6);
    box(2, 2, 0, 6);
    box(0, 4, 3, 3);
    EXPECT_EQ(row(0), "lqqnqqk");
    EXPECT_EQ(row(1), "x  x  x");
    EXPECT_EQ(row(2), "nqqnqqn");
    EXPECT_EQ(row(4), "mqqnqqj");
    // Only the border cells are blanked; the inner lines keep their strokes.
    box(0, 4, 0, 6, box_blank);
    EXPECT_EQ(row(0), "       ");
    EXPECT_EQ(row(2), " qqnqq ");
}

TEST_F(drawing, free_lines_end_in_tees_when_they_must_not_cross) {
    box(0, 4, 0, 6);
    box_no_cross = 1;
    box(2, 2, 0, 6);
    box(0, 4, 3, 3);
    // The vertical line's upper end adds only down: 6 | 8 = 14, the tee w. In the middle both
    // lines pass through and still cross.
    EXPECT_EQ(row(0), "lqqwqqk");
    EXPECT_EQ(row(2), "tqqnqqu");
    EXPECT_EQ(row(4), "mqqvqqj");
}

TEST_F(drawing, double_and_single_lines_replace_and_cross_each_other) {
    box(2, 2, 0, 6, box_double);
    box(0, 4, 3, 3);
    EXPECT_EQ(row(2), "QQQaQQQ");
    box(0, 4, 3, 3, box_double);
    EXPECT_EQ(row(1), "   X   ");
    EXPECT_EQ(row(2), "QQQNQQQ");
    // The crossing keeps its double vertical strokes, 0x90 | 6 = 0x96, shown as A.
    box(2, 2, 0, 6);
    EXPECT_EQ(row(2), "qqqAqqq");
}

TEST_F(drawing, a_terminal_without_double_lines_draws_single_ones) {
    use_glyphs("jklmnqtuvwx");
    box(0, 4, 0, 6, box_double);
    box_no_cross = 1;
    box(2, 2, 0, 6, box_double);
    EXPECT_EQ(row(0), "lqqqqqk");
    EXPECT_EQ(row(2), "tqqqqqu");
    // Without glyphs the characters are ordinary ones, which never join.
    use_glyphs("");
    box(0, 4, 0, 6, box_blank);
    box(0, 4, 0, 6, box_double);
    EXPECT_EQ(row(0), "+-----+");
}

TEST_F(drawing, some_sides_only) {
    box(0, 4, 0, 6, box_top | box_left);
    EXPECT_EQ(row(0), "lqqqqqq");
    EXPECT_EQ(row(4), "x      ");
}

TEST_F(drawing, buttons_mark_their_hot_key) {
    di_window owner;
    owner.body = window.get();
    owner.width = 7;
    di_field button;
    button.window = &owner;
    button.type = di_button_field;
    button.width = 7;
    const struct {
        const char* label;
        const char* shown;
        int hot_key;
    } cases[] = {
        {"&Save", "Save   ", 0}, {"Sa&ve", "Save   ", 2}, {"&&a", "&a     ", 0}, {"  save", "  Save ", 2}};
    for (auto& one : cases) {
        button.flags = 0;
        draw_button(&button, one.label);
        EXPECT_EQ(row(0), one.shown);
        // A plain label is dim, and its hot key is the one cell that isn't.
        for (int col = 0; col < 7; col++)
            EXPECT_EQ(window->line[0][col] & A_ATTRIBUTES, col == one.hot_key ? 0 : A_DIM)
                << one.label << col;
        button.flags = di_fld_highlighted;
        // No text is given, so the label kept by the first call is drawn again.
        draw_button(&button, {});
        EXPECT_EQ(row(0), one.shown);
        // A selected button is reversed throughout, its hot key unmarked.
        EXPECT_EQ(window->line[0][one.hot_key] & A_ATTRIBUTES, A_REVERSE);
    }
}
