/*
 * Builds a small valid table in memory and checks how damage to it is reported. The first test
 * spoils a fresh table for each case and compares the status from view_table. The second follows
 * links through a good view, then changes bytes of the same vector; the view sees the changes
 * because it points into that vector.
 */
#include "lib/table/table_view.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

// A table of 104 bytes of code with one field named "total" and eight bytes of data.
static std::vector<std::uint8_t> small_table() {
    // 160 bytes of code, then 8 of data. The vector starts as zeros, which also gives the one
    // record a next link of 0, the end of the list.
    std::vector<std::uint8_t> file(160 + 8);
    std::copy(std::begin(table_magic), std::end(table_magic), file.begin() + op_header::h_magic.at);
    put(file.data(), op_header::h_version, 3);
    put(file.data(), op_header::h_length, 160);
    put(file.data(), op_header::h_dlength, 8);
    put(file.data(), op_header::h_fields, 96);
    put(file.data() + 96, field_rec::f_name, 140);
    // Six bytes, so that the NUL which ends the text is copied too.
    std::copy_n("total", 6, file.begin() + 140);
    return file;
}

TEST(table_view, a_table_is_checked_before_it_is_used) {
    // The sizes 159 and 167 are each one byte short, of the code and of code with data.
    struct {
        const char* what;
        void (*spoil)(std::vector<std::uint8_t>&);
        table_status expected;
    } cases[] = {
        {"whole", [](auto&) {}, table_status::good},
        {"cut header", [](auto& f) { f.resize(94); }, table_status::short_header},
        {"other magic", [](auto& f) { f[33] = 0; }, table_status::not_a_table},
        {"no code", [](auto& f) { put(f.data(), op_header::h_length, 95); }, table_status::not_a_table},
        {"cut code", [](auto& f) { f.resize(159); }, table_status::short_code},
        {"cut data", [](auto& f) { f.resize(167); }, table_status::short_data},
        {"huge data", [](auto& f) { put(f.data(), op_header::h_dlength, 0xFFFFFFFF); },
         table_status::short_data},
        {"old", [](auto& f) { put(f.data(), op_header::h_version, 2); }, table_status::wrong_version},
    };
    for (const auto& c : cases) {
        auto file = small_table();
        c.spoil(file);
        table_view view;
        EXPECT_EQ(view_table(file, view), c.expected) << c.what;
    }
}

TEST(table_view, links_are_followed_within_the_code_area_only) {
    auto file = small_table();
    table_view table;
    ASSERT_EQ(view_table(file, table), table_status::good);
    for (std::uint32_t field : table_list(table, table.header(op_header::h_fields), field_rec::f_next))
        EXPECT_EQ(table.text(table.get(field, field_rec::f_name)), "total");
    // Only two bytes of code are left at 158, too few for a 24-bit link.
    EXPECT_THROW(table.get(160 - 2, field_rec::f_next), bad_table_link);
    EXPECT_THROW(table.record(0xFFFFFF, 1), bad_table_link);
    // This leaves no NUL from 150 to the end of the code. The data behind it is zero, so a search
    // that ran on past 160 would find one and not throw.
    std::fill(file.begin() + 150, file.begin() + 160, 'x');
    EXPECT_THROW(table.text(150), bad_table_link);

    // The record now follows itself. An iterator starts with 160 steps, the length of the code, so
    // the 161st step throws.
    put(file.data() + 96, field_rec::f_next, 96);
    EXPECT_THROW(
        {
            for (std::uint32_t field : table_list(table, 96, field_rec::f_next)) ASSERT_EQ(field, 96u);
        },
        bad_table_link);
}
