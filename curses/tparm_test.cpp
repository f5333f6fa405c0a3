/*
 * Checks expansion and padding through tables of a format or string and the exact text expected.
 * The padding cases set the global speed and pad character, and catch the bytes in a static
 * string.
 */
#include <gtest/gtest.h>

#include "curses/terminfo.h"

TEST(tparm, expands_parameters) {
    const struct {
        const char* format;
        std::initializer_list<int> parameters;
        std::string expected;
    } cases[] = {
        {"\033[%i%p1%d;%p2%dH", {4, 9}, "\033[5;10H"},
        {"%p1%c", {0}, "\x80"},
        {"%p1%2d,%p2%02d,%p3%3d", {7, 123, 7}, "07,123,007"},
        {"%p1%d", {-5}, "-5"},
        {"%?%p1%tyes%eno%;!", {1}, "yes!"},
        {"%?%p1%tyes%eno%;!", {0}, "no!"},
        {"%?%p1%t%?%p2%ta%eb%;%ec%;", {1, 0}, "b"},
        {"%?%p1%t%?%p2%ta%eb%;%ec%;", {0, 1}, "c"},
        {"%?%p1%{1}%=%tone%e%p1%{2}%=%ttwo%emany%;", {2}, "two"},
        {"%p1%Px%gx%gx%*%d", {7}, "49"},
        {"%p1%{10}%/%d.%p1%{10}%m%d", {47}, "4.7"},
        {"%p1%p2%/%d", {1, 0}, "0"},
        {"%p1%' '%+%c", {1}, "!"},
        {"100%% %z %2x %P1", {}, "100% z 2x P1"},
        {"ends here%", {}, "ends here"},
    };
    for (auto& one : cases) EXPECT_EQ(tparm(one.format, one.parameters), one.expected) << one.format;
}

TEST(tparm, cuts_what_the_buffer_cannot_hold) {
    // Room for five characters and the terminator, so "123 and more" ends after the 'a'.
    char buffer[6];
    EXPECT_STREQ(tparmb(buffer, "%p1%d and more", {123}), "123 a");
}

// The output callback has no context argument, so what it gets is collected here.
static std::string sent;
static int collect(int character) {
    sent += static_cast<char>(character);
    return character;
}

// At speed code 13, 5 ms for 3 lines are 150 tenths, or 15 dots. Codes 0 and 15 lie outside the
// table: the marker disappears but no dot is sent.
TEST(tputs, carries_out_padding) {
    const struct {
        int speed;
        const char* string;
        std::string expected;
    } cases[] = {
        {13, "abc$<5*>", "abc" + std::string(15, '.')},
        {13, "$<2.5/>x", "$<2.5/>x"},
        {13, "$<x", "$<x"},
        {0, "abc$<50>d", "abcd"},
        {15, "abc$<50>d", "abcd"},
    };
    PC = '.';
    for (auto& one : cases) {
        ospeed = one.speed;
        sent.clear();
        tputs(one.string, 3, collect);
        EXPECT_EQ(sent, one.expected) << one.string;
    }
    ospeed = PC = 0;
}
