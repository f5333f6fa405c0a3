/*
 * Checks the replacement of control characters, first on single texts under several locales and
 * data modes, then through a real pseudo-terminal. There a child process prints by way of
 * print_plainly while the parent collects what reaches the screen.
 */
#include "lib/terminal_text.h"

#include <gtest/gtest.h>
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"

TEST(terminal_text, has_nothing_that_a_terminal_obeys) {
    // '1' is written as \x31 after \x9b because a hex escape would take a plain 1 as one more
    // digit.
    const struct {
        const char *locale, *text, *shown;
        char data = 'S';
    } cases[] = {
        {"C", "a\x1b[2J\r\n\x7f\x9b\x31m\xe9", "a?[2J????1m\xe9"},
        {"ja_JP.sjis", "\x1b]0;\x93\xfa", "?]0;\x93\xfa", 'D'},
        {"ja_JP.UTF-8", "\xc2\x9b\x31m", "?1m", 'D'},
        {"C.UTF-8", "\xc2\xa3\xc2", "\xc2\xa3?"},  // 0x9B may follow
        {"C", "\xc3\x9f\xc2\x9b\x31m", "\xc3\x9f?1m", 'M'},
        {"C.UTF-8", "\u05D0\u202E12\u2066\u200E", "\u05D0?12?\u200E"},
        {"de_DE.UTF-8", "\x1b]0;\xc3\x80\xc3\xa9\xc2\x9b\x31m\xc2\xa0", "?]0;\xc3\x80\xc3\xa9?1m\xc2\xa0"},
    };
    for (const auto& [locale, text, shown, data] : cases) {
        const scoped_value<char> mode(_multi_byte_data, data);
        // LC_ALL goes before LC_CTYPE and LANG, so the locale of the machine has no influence.
        setenv("LC_ALL", locale, 1);
        EXPECT_EQ(terminal_text(text), shown);
    }
    unsetenv("LC_ALL");
}

TEST(terminal_text, a_control_character_is_none_either_when_it_comes_in_two_blocks) {
    int screen = -1;
    const pid_t tool = forkpty(&screen, nullptr, nullptr, nullptr);
    if (tool == 0) {
        setenv("LC_ALL", "C.UTF-8", 1);
        print_plainly();
        // The single '.' shifts the two-byte pairs to odd positions, so a block of even size ends
        // in the middle of a pair.
        for (int at = 0; at < 3 * BUFSIZ; ++at) std::fputs(at == 0 ? "." : "\xC2\x9B", stdout);
        std::fputs("\xC2\xA3\n", stdout);
        // _exit does not flush streams, so the rest of the buffer would be lost without this.
        std::fflush(stdout);
        _exit(0);
    }
    std::string shown;
    char bytes[4096];
    // Reads before waiting, since the child would block on a full terminal. Once the child has
    // gone, read gives 0 or an error, and both end the loop.
    for (ssize_t count; (count = read(screen, bytes, sizeof bytes)) > 0;)
        shown.append(bytes, static_cast<std::size_t>(count));
    close(screen);
    waitpid(tool, nullptr, 0);
    // The terminal itself turns "\n" into "\r\n".
    EXPECT_TRUE(shown.ends_with("??\xC2\xA3\r\n"));
    EXPECT_EQ(shown.find('\x9B'), shown.npos);
}
