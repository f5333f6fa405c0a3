// The search for leaks, which starts from the settings' own choice of global variables.
#include <gtest/gtest.h>

#include <cstdlib>

static void* volatile table[600'000];

// Several, for the last may still be seen in a register.
static void end_with_blocks(bool lost) {
    for (std::size_t at = 0; at < std::size(table); at += 59'999) {
        table[at] = new char;
        if (lost) table[at] = nullptr;
    }
    std::exit(0);
}

TEST(sanitizer_settings, what_no_global_variable_holds_is_a_leak) {
    EXPECT_EXIT(end_with_blocks(false), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(end_with_blocks(true), testing::ExitedWithCode(99), "leaked");
}
