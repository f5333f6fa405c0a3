/*
 * Runs the three edits of a report's source (placing a new command group, removing one by its
 * section number, rewriting page options) on small reports. Each case first sends its source
 * through `init_parse`, because the edits work with the sections and options that this leaves in
 * shared state. The result is then compared as text from behind the fixed opening lines.
 */
#include "painter/report/program/command_groups.h"

#include <gtest/gtest.h>

#include "painter/common/text/reader.h"
#include "painter/report/reading/parser.h"

namespace painter::report {

// Returns the very text that was parsed, so a call can stand as the argument of an edit: the parse
// is then over before the edit begins.
static std::string read_report(const std::string& commands) {
    const std::string source = "select a b c from t\nformat is rpt" + commands;
    use_language(report_painter_dialect, report_classes);
    init_parse(source, error_reports::none);
    return source;
}

static std::string commands_of(const std::string& source) {
    return source.substr(source.find("rpt") + 3);
}

TEST(command_groups, a_new_group_goes_to_its_place_in_the_order_of_a_report) {
    const struct {
        const char *before, *heading, *after;
    } cases[] = {
        {"\nheader\ndetail\n  REPORT FOOTER\n", "footer", "\nheader\ndetail\nfooter\n  REPORT FOOTER\n"},
        {"\nwidth 80\ndetail\n", "report header", "\nwidth 80\nreport header\ndetail\n"},
        {"\nBEFORE a b\ndetail\n", "before a", "\nbefore a\nBEFORE a b\ndetail\n"},
        {"\nbefore a b\ndetail\n", "before a b c", "\nbefore a b\nbefore a b c\ndetail\n"},
        {"\nbefore a b\n\tprint a", "after a", "\nbefore a b\n\tprint a\nafter a\n"},
    };
    for (const auto& [before, heading, after] : cases)
        EXPECT_EQ(commands_of(add_cmdgrp(read_report(before), heading)), after) << before;

    // The 33 characters cut off are the fixed opening, 19 + 1 + 13, which the outer `read_report`
    // puts in front again. Here all groups share one line.
    read_report(add_cmdgrp(read_report(" header print a detail print b\n"), "before a").substr(33));
    ASSERT_EQ(ssect.size(), 3U);
    EXPECT_EQ(ssect[1].heading, "before a");
    EXPECT_TRUE(has_heading("BEFORE A"));
    EXPECT_FALSE(has_heading("before a b"));
}

// A heading alone counts as empty, but a comment below it does not. In the fourth case the line
// break stays, since `format is rpt` is still on that line.
TEST(command_groups, a_removal_takes_one_group_also_from_a_line_that_it_shares) {
    const struct {
        const char* before;
        int section;
        const char* after;
        bool was_empty;
    } cases[] = {
        {"\nheader\n  detail\n\tprint a\n", 0, "\n  detail\n\tprint a\n", true},
        {"\nheader\n  detail\n\tprint a\n", 1, "\nheader\n", false},
        {"\nheader\n// soon\ndetail\n", 0, "\ndetail\n", false},
        {" header print a\ndetail print b\n", 0, " \ndetail print b\n", false},
        {"\nheader print a detail print b footer\n", 1, "\nheader print a footer\n", false},
    };
    for (const auto& [before, section, after, was_empty] : cases) {
        const group_removal removal = remove_cmdgrp(read_report(before), section);
        EXPECT_EQ(commands_of(removal.rest), after) << before;
        EXPECT_EQ(removal.was_empty, was_empty) << before;
    }
}

TEST(command_groups, only_the_options_whose_values_differ_are_rewritten) {
    // `line_length` has to survive every case: an option's name inside another word is no option.
    const std::string given =
        "\n// the width\n  WIDTH IS 60 COL // wide\n  DEPTH 50 MARGIN 2\ndefine line_length pic 99\ndetail\n";
    const struct {
        page_options wanted;
        const char* after;
    } cases[] = {
        {{60, 50, 0, 2}, given.c_str()},
        {{72, 50, 0, 0},
         "\n// the width\n  width 72 // wide\n  DEPTH 50\ndefine line_length pic 99\ndetail\n"},
        {{60, 0, 66, 0, 0},
         "\n// the width\n  WIDTH IS 60 COL // wide\ndefine line_length pic 99\n"
         "length 66\ndefault font is 0\ndetail\n"},
    };
    for (const auto& [wanted, after] : cases)
        EXPECT_EQ(commands_of(rewrite_options(read_report(given), wanted)), after);
}

}  // namespace painter::report
