#include "lib/scrambler.h"

#include <gtest/gtest.h>

TEST(scrambler, undoes_itself_for_every_byte) {
    std::string text;
    for (int i = 0; i < 1024; ++i) text += static_cast<char>(i * 7);
    for (const char* key : {"", "k", "a much longer key than the wheels have use for"}) {
        const std::string scrambled = txt_encrypt(key, text);
        EXPECT_NE(scrambled, text);
        EXPECT_EQ(txt_encrypt(key, scrambled), text);
        EXPECT_EQ(scrambled.find(' '), text.find(' '));
        EXPECT_EQ(scrambled.find('\0'), text.find('\0'));
    }
}

// Files hold texts that were scrambled with these constants.
TEST(scrambler, keeps_its_constants) {
    EXPECT_EQ(txt_encrypt("key", "the quick brown fox"), "wkq awosd vuidg ecr");
    EXPECT_EQ(zor_text_encrypt(65536 + 7, "secret"), zor_text_encrypt(7, "secret"));
}
