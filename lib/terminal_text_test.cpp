#include "lib/terminal_text.h"

#include <gtest/gtest.h>

#include <cstdlib>

TEST(terminal_text, has_nothing_that_a_terminal_obeys) {
    const struct {
        const char *locale, *text, *shown;
    } cases[] = {
        {"C", "a\x1b[2J\r\n\x7f\x9b\x31m\xe9", "a?[2J????1m\xe9"},
        {"de_DE.UTF-8", "\x1b]0;\xc3\x80\xc3\xa9\xc2\x9b\x31m\xc2\xa0", "?]0;\xc3\x80\xc3\xa9?1m\xc2\xa0"},
    };
    for (const auto& [locale, text, shown] : cases) {
        setenv("LC_ALL", locale, 1);
        EXPECT_EQ(terminal_text(text), shown);
    }
    unsetenv("LC_ALL");
}
