/*
 * Checks base64 both ways for lengths that leave no, one or two bytes over, and decoding with
 * blanks, without padding and with text after it.
 */
#include "lib/base64.h"

#include <gtest/gtest.h>

#include <utility>

TEST(base64, known_texts_go_both_ways) {
    const std::pair<std::string, std::string> cases[] = {
        {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foobar", "Zm9vYmFy"}, {{"\0\xFF\xFE\xFB", 4}, "AP/++w=="}};
    for (const auto& [bytes, text] : cases) {
        EXPECT_EQ(base64_encode(bytes), text);
        EXPECT_EQ(base64_decode(text), bytes);
    }
}

TEST(base64, blanks_and_missing_padding_do_no_harm) {
    EXPECT_EQ(base64_decode("Zm 9v Ym"), "foob");
    EXPECT_EQ(base64_decode("Zm8=Zm8="), "fo");
}
