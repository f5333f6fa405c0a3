/*
 * Tables of items and pictures with the text expected for each, covering descriptions with and
 * without decimals, types with a usual picture, own pictures, and faulty ones.
 */
#include <utility>

#include "painter/common/picture_text.h"

#include <gtest/gtest.h>

TEST(picture_text, an_item_shows_its_own_picture_or_that_of_its_description) {
    // The own picture is given in capitals and expected in small letters, since `expandpic` lowers
    // it before use; what is built from a description keeps its capitals.
    const struct {
        field_desc desc;
        column_type type;
        const char *own, *short_form, *spelled_out;
    } cases[] = {
        {signed_float_desc(7, 2), column_type::numeric, "", "S9(7)V9(2)", "S9999999.99"},
        {float_desc(1), column_type::numeric, "", "9(1)", "9"},
        {float_desc(0, 2), column_type::numeric, "", "V9(2)", ".99"},
        {4, column_type::alpha, "", "x(4)", "xxxx"},
        {0, column_type::alpha, "", "", ""},
        {desc_date, column_type::date, "", "DD-MMM-YYYY", "DD-MMM-YYYY"},
        {desc_date, column_type::date, "DD/MM/YY", "dd/mm/yy", "dd/mm/yy"},
        {desc_time, column_type::date_time, "", "HH:MM:SS", "HH:MM:SS"},
        {float_desc(5), column_type::numeric, "Z(2)9V9(2)", "9(5)", "zz9.99"},
        {float_desc(5), column_type::numeric, "9(", "?", "?"},
    };
    for (const auto& each : cases) {
        // Both styles are asked of the same item, because an own picture on a numeric item shows
        // only in the second.
        EXPECT_EQ(expandpic(each.desc, each.type, each.own, picture_style::short_form), each.short_form);
        EXPECT_EQ(expandpic(each.desc, each.type, each.own, picture_style::spelled_out), each.spelled_out);
    }
}

TEST(picture_text, repeat_counts_are_spelled_out) {
    // Without a bracket the text comes back untouched, so 99v99 keeps its v, while (3)9( loses
    // both brackets and leaves 9.
    const std::pair<const char*, const char*> cases[] = {
        {"9(3).9(2)", "999.99"}, {"x(3)9(2)", "xxx99"}, {".9(2)", ".99"}, {"99v99", "99v99"}, {"(3)9(", "9"}};
    for (const auto& [picture, spelled] : cases) EXPECT_EQ(get_display_pic(picture), spelled);
}
