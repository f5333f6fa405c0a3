#include <gtest/gtest.h>

#include "curses/extras.h"
#include "curses/line_drawing.h"
#include "display/character/character.h"
#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "lib/text.h"

namespace {

// A shown window of 4 lines by 20 columns.
struct character_fields : testing::Test {
    terminfo_entry terminal;
    di_window window;

    void SetUp() override {
        terminal.text("acs") = "``qqxx";
        cur_term = &terminal;
        set_line_drawing();
        _avail_attrs = A_ATTRIBUTES;
        window.width = 20;
        window.height = 4;
        window.body = newwin(4, 20, 0, 0);
    }
    void TearDown() override {
        delwin(std::exchange(window.body, nullptr));
        terminal.text("acs").reset();
        set_line_drawing();
        cur_term = nullptr;
        _avail_attrs = 0;
        _draw_data_borders = 0;
    }
    di_field* add(di_field_type type, int row, int col, int width, std::uint32_t flags = 0, int height = 1) {
        auto field = std::make_unique<di_field>();
        field->window = &window;
        field->type = type;
        field->row = static_cast<std::uint8_t>(row);
        field->col = static_cast<std::uint8_t>(col);
        field->width = static_cast<std::uint8_t>(width);
        field->height = static_cast<std::uint8_t>(height);
        field->flags = flags;
        return window.fields.emplace_back(std::move(field)).get();
    }
    std::string row(int number) const { return text_on_screen(window.body, number, 0, 20); }
    void fill(char character) {
        for (cell* line : window.body->line) std::fill_n(line, 20, static_cast<cell>(character));
    }
    int attributes(int line, int col) const { return window.body->line[line][col] & A_ATTRIBUTES; }
};

}  // namespace

TEST_F(character_fields, texts_fill_their_width_and_end_at_the_edge) {
    const struct {
        int col, width;
        std::uint32_t flags;
        const char* shown;
    } cases[] = {
        {2, 6, 0, "--abc   ------------"},
        {12, 6, di_fld_aligned | di_fld_right, "-------abc   -------"},
        {12, 6, di_fld_aligned | di_fld_centred, "---------abc   -----"},
        {18, 6, 0, "------------------ab"},
    };
    for (auto& one : cases) {
        fill('-');
        di_curses_act_fld(add(di_text_field, 1, one.col, one.width, one.flags), "abc");
        EXPECT_EQ(row(1), one.shown);
        EXPECT_EQ(row(0) + row(2), std::string(40, '-'));
    }
}

TEST_F(character_fields, move_with_what_they_show_and_leave_blanks) {
    di_field* field = add(di_input_field, 1, 2, 6, di_fld_permanent);
    di_curses_act_fld(field, "abcdef");
    di_curses_upd_fld(field, 0, 0, 2, 4, {});
    EXPECT_EQ(row(1), std::string(20, ' '));
    EXPECT_EQ(row(2), "    abcdef          ");
    di_curses_dest_fld(field, 1);
    EXPECT_EQ(row(2), "    abcdef          ");
    di_curses_dest_fld(field, 0);
    EXPECT_EQ(row(2), std::string(20, ' '));
}

TEST_F(character_fields, lists_mark_their_row_and_keep_the_frame_beside_them) {
    for (int line = 0; line < 4; line++) put_cell(window.body, line, 0, ACS_VLINE);
    di_field* list = add(di_review_area, 1, 0, 20, 0, 2);
    list->current_row = 2;
    di_curses_act_fld(add(di_text_field, 1, 3, 4), "one");
    di_curses_upd_rev(list, 1);
    di_curses_upd_rev(list, 2);
    EXPECT_EQ(row(1).substr(0, 7), "x  one ");
    EXPECT_EQ(row(2).substr(0, 7), "x`     ");
    di_curses_clear_area(&window, 1, 0, 2, 20);
    EXPECT_EQ(row(1) + row(2), "x                   x                   ");
}

// The terminal draws the borders: where the left-border attribute stands, and around the data area.
TEST_F(character_fields, have_data_borders_where_the_terminal_draws_them) {
    _draw_data_borders = 1;
    di_curses_act_fld(add(di_input_field, 1, 2, 3), "a");
    di_curses_act_fld(add(di_input_field, 1, 5, 3), "b");
    di_curses_act_fld(add(di_text_field, 2, 2, 3), "label");
    const int plain = A_DATA_AREA, first = A_DATA_AREA | A_LEFT_BORDER;
    const int wanted[] = {0, 0, first, plain, plain, first, plain, plain, 0};
    for (int col = 0; col < 9; col++) {
        EXPECT_EQ(attributes(1, col), wanted[col]) << col;
        EXPECT_EQ(attributes(2, col), 0) << col;
    }
}

TEST_F(character_fields, hold_a_letter_in_each_column) {
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    const struct {
        const char* text;
        int width;
        const char* line;
    } cases[] = {{"Łódź", 6, "Łódź  |"},
                 {"Łódź", 3, "Łód|"},
                 {"日本語", 5, "日本 |"},
                 {"Zoe\u0308", 4, "Zoe\u0308 |"},
                 {"\u0E17\u0E35\u0E48 a", 4, "\u0E17\u0E35\u0E48 a |"},  // with both marks
                 {"a\xF6z", 3, "a\xF6z|"}};                              // no UTF-8
    for (const auto& one : cases) {
        di_curses_act_fld(add(di_text_field, 1, one.width, 1), "|");
        di_curses_act_fld(add(di_text_field, 1, 0, one.width), one.text);
        EXPECT_EQ(row(1).substr(0, row(1).find('|') + 1), one.line);
    }
    di_field* const lines = add(di_input_field, 1, 0, 8);
    lines->height = 2;
    di_curses_act_fld(lines, "żółć gęślą");
    EXPECT_EQ(trimmed(row(1)), "żółć");
    EXPECT_EQ(trimmed(row(2)), "gęślą");
}
