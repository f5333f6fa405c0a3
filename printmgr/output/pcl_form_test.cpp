/*
 * Runs short pages through pcl_to_form and expects each cleaned page with the same trailer behind
 * it, which an empty page yields alone.
 */
#include "printmgr/output/pcl_form.h"

#include <gtest/gtest.h>

TEST(pcl_form, keeps_the_page_without_what_would_disturb_a_report) {
    // The three bytes counted by "*b3W" keep their form feed, while the one behind them goes. A
    // two-digit paper source isn't recognized and stays, and a huge count ends with the input.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"\33E"
         "one\f\33E"
         "two",
         "one"},
        {"\33*b3W\33\fE\f.", "\33*b3W\33\fE."},
        {"\33(s2W\33E\33(s0P\f", "\33(s2W\33E\33(s0P"},
        {"\33&l1H\33&l1O\33&l12H", "\33&l1O\33&l12H"},
        {"P\fPP\33E"
         "P\33E"
         "two",
         "PPPP"},
        {"\33*b99999999999999999999W\f", "\33*b99999999999999999999W\f"},
        {"\33&l1", "\33&l1"},
    };
    const std::string trailer = pcl_to_form("", false);
    EXPECT_EQ(trailer, "\33*p0X\33*p0Y\33&l1E\33&a1R\33&a1C\33(s0P\33(s12V\33&k2G\33&l6D");
    for (const auto& [pcl, form] : cases) EXPECT_EQ(pcl_to_form(pcl, false), std::string(form) + trailer);
    EXPECT_TRUE(pcl_to_form("", true).ends_with("\33(s0P\33(s16.66H\33(s8.5V\33&k2G\33&l6D"));
}
