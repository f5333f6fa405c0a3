// A small application on every terminal that an installation describes, as its user sees it.
#include <gtest/gtest.h>

#include <unistd.h>

#include <csignal>
#include <cstdio>

#include "tests/terminal_harness.h"

namespace {

// Types keys into the demo program on an emulated terminal and checks the screen, the bytes sent
// and the exit status. `application` starts the program and returns once its form is drawn, so a
// test can type at once. After that a step sends keys and waits for a text, mostly the report line
// of the dialog, before the next one. Comparing `form()` before and after a dialog shows that it
// put back what it covered.
const std::string up = "\033OA", down = "\033OB", right = "\033OC", escape = "\033";
constexpr const char* enter = "\r";

struct application : terminal {
    explicit application(const terminal_options& given = {}) : terminal({screens_demo_path}, given) {
        wait_for("ready");
        // The message alone doesn't prove that the form has been drawn, so the crossing of its
        // lines and the text "late" are awaited too.
        wait_until([this] { return find("┼──").row >= 0 && find("late").row >= 0; }, "the form");
    }
    // Without the message line.
    std::string form() const { return screen().substr(0, screen().rfind('\n', screen().size() - 2)); }
    void do_and_wait(std::string_view keys, const std::string& text) {
        type(keys);
        wait_for(text);
    }
    void wait_for_form(const std::string& wanted) {
        wait_until([&] { return form() == wanted; }, "the form as it was");
    }
};

struct shipped_terminal : testing::TestWithParam<const char*> {};

// The arrow keys as the terminal sends them.
std::string arrow(const char* terminal, char letter) {
    std::string name = terminal;
    // These three send ESC [ B for the down key where the others send ESC O B. A wrong prefix
    // would not be recognised as an arrow.
    bool normal_keys = name == "linux" || name == "vt220" || name == "zorterm";
    return std::string(normal_keys ? "\033[" : "\033O") + letter;
}

TEST_P(shipped_terminal, serves_all_kinds_of_dialogs) {
    application user({.term = GetParam()});
    std::string key_down = arrow(GetParam(), 'B'), key_right = arrow(GetParam(), 'C');
    // The form's inside starts at row 5 and column 10 of the screen, so its frame with the title
    // is on row 4 from column 9, 42 wide. Text at column 2 of the form is thus at column 12 here.
    EXPECT_EQ(user.text(4, 9, 42), "│                 Orders                 │");
    EXPECT_EQ(user.at(5, 12), (terminal_cell{.character = "C", .bold = true}));
    EXPECT_EQ(user.at(5, 30), (terminal_cell{.character = "l", .reverse = true}));
    EXPECT_EQ(user.find("Customer café"), (terminal::position{5, 12}));
    std::string form = user.form();

    user.do_and_wait("m", "Cherries");
    // The frame ends at column 50 and the background at 78, which leaves 28 letters beside the
    // form.
    EXPECT_EQ(user.line(11).substr(9), "│                   └──────────────┘     │" + std::string(28, 'x'));
    user.do_and_wait("b", "menu 1 []");
    user.wait_for_form(form);
    user.do_and_wait("m", "Cherries");
    user.do_and_wait(key_down + key_down + enter, "menu 2 []");

    user.do_and_wait("r", "item 104");
    // Five rows fit, so the fifth step down has to scroll before item 105 can appear.
    user.do_and_wait(key_down + key_down + key_down + key_down + key_down, "item 105");
    user.do_and_wait("t", "list 5 []");
    user.do_and_wait("c", "item 105");
    user.do_and_wait(key_down + key_right, "item 104");
    user.do_and_wait("t", "columns 4 []");
    user.do_and_wait("o", "item 103");
    // Right moves the focus to the second pane; two steps down there make element 2 the one that
    // is taken.
    user.do_and_wait(key_right + key_down + key_down + "t", "details 2 []");
    user.do_and_wait("y", "Delete this order?");
    user.do_and_wait("y", "answer 0 []");
    user.wait_for_form(form);

    user.do_and_wait("l", "old");
    user.do_and_wait("ab\r", "line 2 [ab]");
    EXPECT_EQ(user.text(6, 12, 20), "Name    abd         ");
    user.do_and_wait("t", "four");
    // The text editor inserts in front of what is there, and Escape keeps the result: 3 new
    // characters and 18 old ones make 21. In the line editor Escape brings the old text back.
    user.do_and_wait("X\rY" + escape, "text 21 [X/Yone two three four]");
    user.type("q");
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_TRUE(user.echoes());
}

INSTANTIATE_TEST_SUITE_P(terminals, shipped_terminal,
                         testing::Values("xterm", "xterm-256color", "screen", "screen-256color", "tmux",
                                         "tmux-256color", "linux", "vt100", "vt220", "zorterm"),
                         [](auto& one) {
                             // A test name may hold only letters, digits and underscores, so
                             // "xterm-256color" becomes "xterm_256color".
                             std::string name = one.param;
                             for (char& character : name)
                                 if (character == '-') character = '_';
                             return name;
                         });

TEST(line_editor, edits) {
    const std::string backspace = "\x7F", insert = "\033[2~", erase = "\033[3~", rest = "\033[23~",
                      copy = "\x07";
    // `result` is the report after the keys, and `shown` is what stays in the field. Typing
    // replaces characters of "old", and a backspace brings the old one back: "abc" with two
    // backspaces leaves "ald" and counts 1. After `insert` the old text moves aside instead. The
    // field holds 12 characters, so the last two of the fourteen letters are dropped, and an
    // accented letter counts once although it is two bytes in UTF-8.
    const struct {
        std::string keys, result, shown;
    } cases[] = {
        {"ab\r", "line 2 [ab]", "abd"},
        {"\r", "line 0 [old]", "old"},
        {rest, "line 3 [old]", "old"},
        {"x" + rest, "line 3 [xld]", "xld"},
        {copy + copy + "k\r", "line 3 [olk]", "olk"},
        {"abc" + backspace + backspace + "\r", "line 1 [a]", "ald"},
        {insert + "ab" + rest, "line 5 [abold]", "abold"},
        {insert + "abc" + backspace + backspace + "xyz" + rest, "line 7 [axyzold]", "axyzold"},
        {"a" + erase + rest, "line 2 [ad]", "add"},
        {"abcdefghijklmn\r", "line 12 [abcdefghijkl]", "abcdefghijkl"},
        {"xy" + escape, "line -1 [old]", "old"},
        {"xy\x04", "line 2 [xy]", "xyd"},
        {"é\t", "line 1 [é]", "éld"},
    };
    for (auto& one : cases) {
        // A new program for each case, so that the insert mode or a changed text can't carry over.
        application user;
        user.do_and_wait("l", "old");
        user.do_and_wait(one.keys, one.result);
        EXPECT_EQ(user.find(one.shown).row, 6) << one.result << user.line(6);
    }
}

TEST(line_editor, hides_what_is_typed_without_echo) {
    application user;
    std::string form = user.form();
    user.do_and_wait("s", "late");
    user.do_and_wait("pass\x7Fs\r", "secret 4 [pass]");
    user.wait_for_form(form);
    // The first "pas" in everything that was sent is the one in the report, so the letters never
    // went to the terminal while they were typed.
    EXPECT_EQ(user.bytes().find("pas"), user.bytes().find("pass]"));
}

TEST(text_editor, wraps_scrolls_and_keeps_what_was_typed) {
    application user;
    user.do_and_wait("t", "four");
    // The field is three rows of ten from row 9 and column 20 on. The checks compare beginnings,
    // so whatever follows on a row doesn't matter.
    auto shown = [&](const std::string& first, const std::string& second, const std::string& third) {
        user.wait_until(
            [&] {
                return user.text(9, 20, 10).starts_with(first) && user.text(10, 20, 10).starts_with(second) &&
                       user.text(11, 20, 10).starts_with(third);
            },
            first + "/" + second + "/" + third);
    };
    shown("one two ", "three ", "four ");
    user.type(down + down + down);  // the last one beeps
    user.type("\x04");              // page down: only the last line is left
    shown("four ", "    ", "    ");
    user.type("\033[5~");
    shown("one two ", "three ", "four ");
    // Three steps right lead to the blank after "one", and deleting it joins the two words.
    user.type(right + right + right + "\033[3~");
    shown("onetwo ", "three ", "four ");
    user.type("-extraordinary ");
    // "one-extraordinary" has 17 characters and is longer than a row, so it breaks after nine. The
    // text now takes more than three rows and "four" is out of sight, but it is still in the
    // result.
    shown("one-extra ", "ordinary ", "two three ");
    user.do_and_wait(escape, "text 32 [one-extraordinary two three four]");
}

TEST(application, is_whole_after_a_child_and_its_terminal_after_the_end) {
    application user;
    std::string form = user.form();
    user.do_and_wait("x", "child 0 []");
    user.wait_for_form(form);
    // The child's text and the setting it printed went straight to the terminal, so they are
    // looked for in the bytes; the form has been redrawn since.
    EXPECT_NE(user.bytes().find("the child writes\r\n echo"), std::string::npos);
    kill(user.process(), SIGTERM);
    EXPECT_EQ(user.wait_for_end(), SIGTERM);
    EXPECT_TRUE(user.echoes());
    // This sequence leaves the alternate screen, and with it the form disappears from view.
    EXPECT_NE(user.bytes().find("\033[?1049l"), std::string::npos);
    EXPECT_EQ(user.find("Orders").row, -1);
}

TEST(application, acts_on_signals_after_its_work) {
    application user;
    user.do_and_wait("w", "computing");
    kill(user.process(), SIGTERM);
    // The answer proves that the program outlived the signal. Waiting for "computing" first makes
    // sure that it was already holding signals back when this one came.
    user.do_and_wait("p", "still here");
    user.type("e");
    EXPECT_EQ(user.wait_for_end(), SIGTERM);
}

// What was typed unseen is replaced; everything else happens again.
TEST(application, can_be_driven_by_the_log_of_its_keys) {
    // The process number keeps test runs at the same time from sharing a log.
    std::string log = testing::TempDir() + "keys_" + std::to_string(getpid());
    {
        application user({.environment = {{"KEYS", log}}});
        user.do_and_wait("l", "old");
        user.do_and_wait("ab\x7F\x7Fxyz\r", "line 3 [xyz]");
        user.do_and_wait("s", "late");
        user.do_and_wait("pass\r", "secret 4 [pass]");
        user.type("q");
        EXPECT_EQ(user.wait_for_end(), 0);
    }
    // A plain `terminal`, because the replay runs to its end without waiting for anyone. The
    // logged "q" ends it, the logged backspaces act again, and the password comes back as four
    // stars of the same length.
    terminal again({"sh", "-c", std::string(screens_demo_path) + " < " + log});
    EXPECT_EQ(again.wait_for_end(), 0);
    EXPECT_NE(again.bytes().find("line 3 [xyz]"), std::string::npos);
    EXPECT_NE(again.bytes().find("secret 4 [****]"), std::string::npos);
    std::remove(log.c_str());
}

TEST(application, gives_up_waiting_after_the_time_that_the_program_sets) {
    application user;
    user.do_and_wait("z", "timeout -21 []");
}

TEST(application, backs_out_when_the_user_stops_all) {
    application user;
    std::string form = user.form();
    user.do_and_wait("m", "Cherries");
    // Stops everything while the menu is open. The form must come back, and the next key must
    // still open a dialog.
    user.type("\x0B");
    user.wait_for_form(form);
    user.do_and_wait("y", "Delete this order?");
}

TEST(application, ends_when_its_terminal_is_gone) {
    application user;
    user.hang_up();
    EXPECT_EQ(user.wait_for_end(), SIGHUP);
}

}  // namespace
