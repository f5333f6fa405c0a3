/*
 * Checks the source reader, the compiled format and the source writer against each other. Most
 * cases start from source text, which goes through parse_terminfo and write_terminfo and comes
 * back through read_terminfo. The damaged files are made by changing single bytes of a good one or
 * cutting its end, and one file is put together by hand to hold more than the lists know.
 */
#include <gtest/gtest.h>

#include "curses/terminfo_source.h"

// Compiles the first entry of a source that must parse without complaints.
static std::vector<std::uint8_t> compiled(std::string_view source) {
    std::vector<std::string> complaints;
    auto entries = parse_terminfo(source, complaints);
    EXPECT_TRUE(complaints.empty()) << complaints.front();
    return *write_terminfo(entries.at(0));
}

// Holds each kind of capability, a comment inside the entry and the escapes that are easily lost:
// a comma, a caret, a backslash and a byte above 0x7F.
constexpr const char* source =
    "# a comment\n"
    "test|other|A test terminal,\n"
    "\tam, cols#132, xmc#0,\n"
    "# inside\n"
    "\tcup=\\E[%i%p1%d;%p2%dH, kbs=^?, cr=\\r, acs=a\\,b\\^c\\\\, pad=\\200, el=\\E[K$<3>,\n";

TEST(terminfo, survives_compiling_and_dumping) {
    auto description = read_terminfo(compiled(source));
    ASSERT_TRUE(description);
    EXPECT_EQ(terminal_names(*description), (std::vector<std::string>{"test", "other"}));
    terminfo_entry& entry = description->entry;
    EXPECT_TRUE(entry.flag("am"));
    EXPECT_FALSE(entry.flag("xenl"));
    EXPECT_EQ(entry.number("cols"), 132);
    EXPECT_EQ(entry.number("lines"), -1);
    EXPECT_STREQ(entry.str("cup"), "\033[%i%p1%d;%p2%dH");
    EXPECT_STREQ(entry.str("kbs"), "\x7F");
    EXPECT_STREQ(entry.str("acs"), "a,b^c\\");
    EXPECT_STREQ(entry.str("pad"), "\x80");
    EXPECT_EQ(entry.str("clear"), nullptr);
    // Compares compiled bytes, not texts, because the dump may spell a value differently: \r comes
    // back as ^M.
    EXPECT_EQ(compiled(terminfo_source(*description)), compiled(source));
}

TEST(terminfo, takes_from_earlier_entries_and_names_what_it_does_not_know) {
    std::vector<std::string> complaints;
    auto entries =
        parse_terminfo("old|x,\n\tam, cols#80, el=1, cr=2,\nnew|y,\n\tcols#90, cr@, use=old,\n", complaints);
    EXPECT_TRUE(complaints.empty());
    EXPECT_TRUE(entries.at(1).entry.flag("am"));
    EXPECT_EQ(entries.at(1).entry.number("cols"), 90);
    EXPECT_STREQ(entries.at(1).entry.str("el"), "1");
    EXPECT_EQ(entries.at(1).entry.str("cr"), nullptr);
    // The list is still empty here, so the count covers this call alone: an unknown name, a value
    // that is no number and a missing base.
    parse_terminfo("bad|x,\n\tnonsense=1, cols#x, use=none,\n", complaints);
    EXPECT_EQ(complaints.size(), 3u);
}

TEST(terminfo, refuses_damaged_files) {
    const auto good = compiled(source);
    auto changed = [&good](std::size_t at, int value) {
        auto bytes = good;
        bytes.at(at) = static_cast<std::uint8_t>(value);
        return bytes;
    };
    // One byte less than the header, then a table that lacks its last byte.
    EXPECT_FALSE(read_terminfo(std::span(good).first(11)));
    EXPECT_FALSE(read_terminfo(std::span(good).first(good.size() - 1)));
    EXPECT_FALSE(read_terminfo(changed(0, 283 & 0xFF)));
    // Changes the high byte of each of the five counts: 0x7F makes it at least 32512, more than
    // the file holds, and 0xFF makes it negative.
    for (std::size_t count = 2; count < 12; count += 2)
        EXPECT_FALSE(read_terminfo(changed(count + 1, 0x7F))) << count;
    for (std::size_t count = 2; count < 12; count += 2)
        EXPECT_FALSE(read_terminfo(changed(count + 1, 0xFF))) << count;
    // Counts back from the end over the table and all string offsets. The first string, cbt, isn't
    // in the source, so its offset is FF FF already: a high byte of 0x7F turns it into 32767.
    std::size_t first_offset = good.size() - (good[10] | good[11] << 8) - 2 * string_names.size();
    EXPECT_TRUE(read_terminfo(changed(first_offset + 1, 0xFF)));   // absent
    EXPECT_FALSE(read_terminfo(changed(first_offset + 1, 0x7F)));  // outside the strings
}

// Files of other versions may hold more of each kind.
TEST(terminfo, ignores_capabilities_beyond_its_own) {
    // The header announces 30 booleans, 12 numbers and one string with a table of 3 bytes. The 2
    // bytes of names and 30 booleans are an even count, so no padding follows.
    std::vector<std::uint8_t> file{0x1A, 1, 2, 0, 30, 0, 12, 0, 1, 0, 3, 0, 'x', 0};
    file.insert(file.end(), 30, 1);
    // The numbers run from 1 to 12, so wlines, the tenth and last known one, must be 10.
    for (int i = 0; i < 12; i++) file.insert(file.end(), {static_cast<std::uint8_t>(i + 1), 0});
    file.insert(file.end(), {0, 0, 'h', 'i', 0});
    auto description = read_terminfo(file);
    ASSERT_TRUE(description);
    EXPECT_TRUE(description->entry.flag("confw"));
    EXPECT_EQ(description->entry.number("wlines"), 10);
    EXPECT_STREQ(description->entry.str("cbt"), "hi");
}
