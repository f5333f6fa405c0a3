/*
 * Compares what `composed_utf8` makes of a text with the text expected, which also tries the
 * table, the order of marks, the Korean syllables and `typed_letter`.
 */
#include "lib/composed_letters.h"

#include <gtest/gtest.h>

TEST(composed_letters, are_what_keyboards_write) {
    const struct {
        const char *apart, *composed;
    } cases[] = {
        {"Mu\u0308nchen, Lo\u0301dz\u0301", "M\u00FCnchen, L\u00F3d\u017A"},
        {"e\u0323\u0302", "\u1EC7"},                               // two accents
        {"\u00EA\u0323 o\u0323\u031B", "\u1EC7 \u1EE3"},           // in any order, as in Vietnamese
        {"\u1F71\u0345 \u212B", "\u1FB4 \u00C5"},                  // other codes
        {"\u304B\u3099", "\u304C"},                                // Japanese
        {"\u1112\u1161\u11AB\u1100\u1173\u11AF", "\uD55C\uAE00"},  // Korean
        {"q\u0308 \u0308 \xFF", "q\u0308 \u0308 \xFF"},            // nothing to compose
        {"\uFEFFa\u202E1\u202C\u2068b\u2069\u200B\u061C", "a1b"},
        {"Jean\u00A0Dupont\u202F!\u200E \u200F\u05E9", "Jean Dupont ! \u05E9"},
    };
    for (const auto& one : cases) EXPECT_EQ(composed_utf8(one.apart), one.composed);
}
