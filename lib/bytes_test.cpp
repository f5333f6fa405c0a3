/*
 * Checks that the accessors put the highest byte first, by reading one buffer in different widths.
 */
#include "lib/bytes.h"

#include <gtest/gtest.h>

TEST(bytes, integers_are_big_endian) {
    std::uint8_t bytes[8] = {};
    put_be24(bytes, 0x010203);
    EXPECT_EQ(get_be24(bytes), 0x010203u);
    EXPECT_EQ(get_be16(bytes), 0x0102);
    put_be32(bytes, 0x8001FF04u);
    EXPECT_EQ(bytes[0], 0x80);
    EXPECT_EQ(get_be32(bytes), 0x8001FF04u);
}
