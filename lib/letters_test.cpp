/*
 * Checks letters in both data modes: how they fill columns and come back as text, how they are
 * made small for searches, and which bytes pass as UTF-8. `scoped_value` sets the mode for one
 * round, so that a case doesn't change the next.
 */
#include "lib/letters.h"

#include <gtest/gtest.h>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "lib/small_letters.h"

TEST(letters, each_takes_a_column_and_what_follows_stays_in_place) {
    const struct {
        std::string text;
        std::size_t columns;
        // What the line holds afterwards in mode 'S' and in mode 'M'. The first text has five
        // bytes but three letters: of 7 columns, 'S' fills five with bytes, 'M' three with letters
        // and two with blanks.
        std::string single_bytes, utf_8;
    } cases[] = {
        {"\xC5\x81\xC3\xB3\x64", 7, "\xC5\x81\xC3\xB3\x64~~", "\xC5\x81\xC3\xB3\x64  ~~"},
        {"\xC3\xB3\xC3\xB3", 3, "\xC3\xB3\xC3", "\xC3\xB3\xC3\xB3 "},
        {"a\xE2\x82", 4, "a\xE2\x82~", "a  ~"},               // cut before its end
        {"\xF6\xC3z\xFF", 4, "\xF6\xC3z\xFF", "\xF6\xC3z~"},  // no UTF-8
        {"e\u0308a", 5, "e\u0308a~", "e\u0308a  ~"},          // a combining mark has no column
        {"\u0E19\u0E38a", 8, "\u0E19\u0E38a~", "\u0E19\u0E38a     ~"},
        {"\u0E19\u0E38a", 2, "\xE0\xB8", "\u0E19\u0E38a"},
        {"\u6771\u4EAC", 7, "\u6771\u4EAC~", "\u6771\u4EAC  ~"},  // and a wide letter two
        {"a\u6771\u4EAC", 4, "a\u6771", "a\u6771 "},
        {"\u9089\U000E0102a", 9, "\u9089\U000E0102a~", "\u9089\U000E0102a     ~"},  // a selector none
        {"\u2705a", 5, "\u2705a~", "\u2705a ~"},                // a sign that terminals show like an emoji
        {"\U0001F3F7a", 6, "\U0001F3F7a~", "\U0001F3F7a   ~"},  // and one that they don't
        {"a\u202E1", 6, "a\u202E1~", "a?1  ~"},  // a mark that would turn the amounts behind it
    };
    for (const auto& [text, columns, single_bytes, utf_8] : cases)
        for (const auto& [mode, expected] : {std::pair('S', single_bytes), {'M', utf_8}}) {
            const scoped_value<char> data(_multi_byte_data, mode);
            // The '~' put there before show which columns `put_letters` left alone.
            std::u32string line(columns, U'~');
            put_letters(line, text);
            EXPECT_EQ(text_in(line), expected);
            // Nothing may be lost on this way, even of texts that were cut or changed in the line
            // above.
            EXPECT_EQ(text_in(letters_of(text)), text);
        }
}

TEST(letters, searches_find_either_case) {
    // The lone FF in mode 'M' counts as Latin-1 and so comes back as a proper two-byte letter.
    for (const auto& [mode, text, lower] : {std::tuple('S', "K\xD6LN \x80", "k\xF6ln \x80"),
                                            {'S', "KOELN [1]", "koeln [1]"},
                                            {'M', "ŻÓŁĆ Ωmega \xFF", "żółć ωmega ÿ"}}) {
        const scoped_value<char> data(_multi_byte_data, mode);
        EXPECT_EQ(small_letters(text), lower);
    }
}

TEST(letters, utf8_is_known_by_its_form) {
    for (const char* text : {"", "a", "\xC3\xA9", "\xE2\x82\xAC\xF0\x9F\x98\x80"})
        EXPECT_TRUE(is_utf8(text)) << text;
    // In turn: a lead byte alone, one cut short, one before a blank, a lone following byte, two
    // forms that are too long, half a pair, and a lead beyond Unicode.
    for (const char* text :
         {"\xE9", "\xC3", "\xC3 ", "\x80", "\xC0\x80", "\xE0\x80\x80", "\xED\xA0\x80", "\xF5\x80\x80\x80"})
        EXPECT_FALSE(is_utf8(text)) << testing::PrintToString(text);
    std::string text;
    for (const unsigned code : {0x41u, 0xE9u, 0x20ACu, 0x1F600u}) append_utf8(text, code);
    EXPECT_EQ(text, "A\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80");
    // Converts only in mode 'S', which has to be set already, as nothing here sets it.
    EXPECT_EQ(utf8_from_data("\xE9\x80"), "\xC3\xA9\xE2\x82\xAC");
}
