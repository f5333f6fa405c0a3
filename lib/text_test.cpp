/*
 * Checks pattern matching, case mapping and changes of file extensions, the first and last from
 * tables of cases. Expected match positions count from 1, and 0 stands for no match.
 */
#include "lib/text.h"

#include <gtest/gtest.h>

#include "lib/site/settings.h"

// The cases with a line feed show that anchors hold for each line and that wildcards don't run on
// into the next.
TEST(text, wildcards_find_the_first_match) {
    const struct {
        const char* text;
        const char* pattern;
        int position;
    } cases[] = {
        {"abc", "b", 2},
        {"abc", "^b", 0},
        {"abc", "~a", 1},
        {"abc", "c$", 3},
        {"abc\ndef", "c$", 3},
        {"aaa", "a*$", 1},
        {"xyz", "a*", 0},  // a repeated first character must
                           // be there once
        {"12", "^-*[0-9]", 1},
        {"125", "^-*[0-9]*$", 1},
        {"a125", "x*[0-9]*$", 2},
        {"12a", "^-*[0-9]*$", 0},
        {"xabbbc", "a?*c", 2},
        {"xab", "a?*", 2},
        {"a\nb", "a?*b", 0},
        {"a.b.dat", "^?*\\.dat$", 1},
        {"xacab", "^?*ab$", 1},
        {"123x", "[~0-9]", 4},
        {"x-", "[a-]", 2},
        {"d", "[a-c-e]", 1},
        {"a*b", "\\*", 2},
        {"a*b", "*b", 2},
        {"", "$", 0},
        {"\nabc", "^$", 1},
        {"abc", "", 1},
    };
    for (const auto& c : cases) EXPECT_EQ(match(c.text, c.pattern), c.position) << c.text << " " << c.pattern;
    // The text has no "b", so a matcher that tried each way to share out the letters among the
    // eight stars would hardly finish.
    EXPECT_EQ(match(std::string(2000, 'a'), "a*a*a*a*a*a*a*a*b"), 0) << "in no time";
}

// The byte 0x62 behind 0x8A is also the code of "b", yet it is half of a character and must not
// become "B". The setting is global, so it goes to 'S' before the check and later tests don't run
// with 'D'.
TEST(text, case_mapping_keeps_double_byte_characters) {
    std::string text = "ABC";
    EXPECT_TRUE(map2lower(text));
    EXPECT_EQ(text, "abc");
    EXPECT_FALSE(map2lower(text));
    _multi_byte_data = 'D';
    text = "a\x8A\x62z";
    map2upper(text);
    _multi_byte_data = 'S';
    EXPECT_EQ(text, "A\x8A\x62Z");
}

TEST(text, extensions_belong_to_the_last_part_of_a_path) {
    const struct {
        const char* path;
        const char* changed;
    } cases[] = {{"a.b/c", "a.b/c.x"}, {"a.b.c", "a.b.x"}, {"dir/.c", "dir/.x"}, {"a.b\\c", "a.b\\c.x"}};
    for (const auto& c : cases) {
        std::string path = c.path;
        EXPECT_EQ(change_ext(path, ".x"), c.changed);
    }
}
