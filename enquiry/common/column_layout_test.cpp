/*
 * Runs tables of worked cases through the folding of titles and the spacing of columns, where the
 * result of space_columns() goes straight into column_positions().
 */
#include "enquiry/common/column_layout.h"

#include <gtest/gtest.h>

// The third case may use only two lines and so stays 14 wide although 6 were wanted. The last is
// one column over the longest title line and has no blank to break at.
TEST(column_layout, a_title_is_folded_no_further_than_its_values_need) {
    const struct {
        title_lines title;
        int width, most_lines;
        std::optional<title_lines> folded;
    } cases[] = {
        {{"Customer account number"}, 6, 8, title_lines{"Customer", "account", "number"}},
        {{"Customer account number"}, 14, 8, title_lines{"Customer", "account number"}},
        {{"Customer account number"}, 6, 2, title_lines{"Customer", "account number"}},
        {{" order-no", "of--day "}, 5, 8, title_lines{"order", "no of", "day"}},
        {{"quantity"}, 3, 8, title_lines{"quantity"}},
        {{std::string(40, 'x')}, 6, 8, std::nullopt},
    };
    for (const auto& c : cases)
        EXPECT_EQ(reflow_title(c.title, c.width, c.most_lines), c.folded) << c.title[0];
}

// Two columns of 5 show both sides of the limit: 12 places still leave a gap, while 10 leave none,
// so one blank is forced and too_wide is set. A single column needs no gap and just fits into 10.
TEST(column_layout, spare_blanks_are_shared_out_from_the_left) {
    const struct {
        std::vector<int> widths;
        int line_width;
        std::vector<int> positions;
        bool too_wide;
    } cases[] = {
        {{10, 20, 30}, 132, {0, 28, 66}, false},
        {{10, 20}, 80, {0, 27}, false},
        {{5, 5}, 12, {0, 7}, false},
        {{5, 5}, 10, {0, 6}, true},
        {{10}, 10, {0}, false},
        {{10}, 9, {0}, true},
    };
    for (const auto& c : cases) {
        const column_spacing spacing = space_columns(c.widths, c.line_width);
        EXPECT_EQ(column_positions(c.widths, spacing, 0), c.positions) << c.line_width;
        EXPECT_EQ(spacing.too_wide, c.too_wide) << c.line_width;
    }
}
