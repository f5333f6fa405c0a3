/*
 * Checks that a short file is read whole and a huge one is refused with EFBIG.
 */
#include "lib/file_contents.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>

TEST(file_contents, is_none_where_it_would_fill_the_memory) {
    const std::string path = testing::TempDir() + "long" + std::to_string(getpid());
    std::ofstream(path) << "short";
    EXPECT_EQ(file_contents(path), "short");
    // This sets the length to 1 TiB without writing anything.
    ASSERT_EQ(truncate(path.c_str(), off_t{1} << 40), 0);
    EXPECT_EQ(file_contents(path), std::nullopt);
    EXPECT_EQ(errno, EFBIG);
    unlink(path.c_str());
}
