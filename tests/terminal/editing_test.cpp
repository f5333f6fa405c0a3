// Editing fields on a terminal, key by key.
#include <gtest/gtest.h>

#include <unistd.h>

#include <csignal>
#include <cstdio>

#include "tests/support/terminal_harness.h"

namespace {

const std::string down = "\033OB", right = "\033OC", escape = "\033";

struct form_on_screen : terminal {
    explicit form_on_screen(const terminal_options& given = {}) : terminal({editing_demo_path}, given) {
        wait_for("ready");
        // The message alone doesn't prove that the form is complete, so the joined line and the
        // last text of its first row are awaited too.
        wait_until([this] { return find("┼──").row >= 0 && find("late").row >= 0; }, "the form");
    }
    // Without the message line.
    std::string form() const { return screen().substr(0, screen().rfind('\n', screen().size() - 2)); }
    // The text should be one that the keys bring about; one already on the screen ends the wait at
    // once.
    void do_and_wait(std::string_view keys, const std::string& text) {
        type(keys);
        wait_for(text);
    }
    void wait_for_form(const std::string& wanted) {
        wait_until([&] { return form() == wanted; }, "the form as it was");
    }
};

}  // namespace

TEST(form, stands_in_a_frame_and_its_lines_join) {
    form_on_screen user;
    // The window has 40 columns from column 10 and 14 rows from row 5. Its frame adds one column
    // on each side, a title row and a border above, and a border below in row 19.
    EXPECT_EQ(user.text(3, 9, 42), "┌────────────────────────────────────────┐");
    EXPECT_EQ(user.text(4, 9, 42), "│                 Orders                 │");
    EXPECT_TRUE(user.at(4, 27).underline);
    EXPECT_EQ(user.at(5, 12), (terminal_cell{.character = "C", .bold = true}));
    EXPECT_EQ(user.at(5, 30), (terminal_cell{.character = "l", .reverse = true}));
    EXPECT_EQ(user.find("Customer café"), (terminal::position{5, 12}));
    EXPECT_EQ(user.text(15, 9, 42), "│ ┼────────────────────────────┼         │");
    EXPECT_EQ(user.text(19, 8, 44), "x└────────────────────────────────────────┘x");
}

TEST(line_editor, edits) {
    // Return ends the field at the cursor, while rest keeps what stands behind it. Typing replaces
    // letters until insert is pressed, and copy takes the old letter at the cursor: twice copy and
    // k make "olk" of "old".
    const std::string backspace = "\x7F", insert = "\033[2~", erase = "\033[3~", rest = "\033[23~",
                      copy = "\x07";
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
        {"5–9 €…’日\r", "line 10 [5-9 €...'?]", "5-9 €...'?"},  // near letters
        {"u\u0308x\r", "line 2 [üx]", "üxd"},                   // the accent comes by itself
        {"a\u00A0b\r", "line 3 [a b]", "a b"},                  // as pasted from a web page
    };
    // A new form for each case, so the row holds nothing from the case before. Backspace brings
    // back the old letters: after "abc" and two of them the field shows "ald" but returns only
    // "a".
    for (auto& one : cases) {
        form_on_screen user;
        user.do_and_wait("l", "old");
        user.do_and_wait(one.keys, one.result);
        EXPECT_EQ(user.find(one.shown).row, 6) << one.result << user.line(6);
    }
}

TEST(line_editor, tells_when_the_rest_has_no_room) {
    const std::string insert = "\033[2~", erase = "\033[3~", rest = "\033[23~";
    form_on_screen user;
    user.do_and_wait("l", "old");
    // Eleven letters put in before "old" make 14, and the field takes 12. The first return below
    // answers the message; two erasures then remove "o" and "l", which leaves exactly 12.
    user.do_and_wait(insert + "abcdefghijk" + rest, "too long for this field");
    user.do_and_wait("\r" + erase + erase + rest, "line 12 [abcdefghijkd]");
}

TEST(line_editor, composes_no_letter_with_one_from_before_the_field) {
    form_on_screen user;
    // The n only opens the field, so the accent right behind it has no letter to join and is
    // dropped.
    user.do_and_wait("n\u0303x\r", "narrow 1 [x]");
}

TEST(line_editor, hides_what_is_typed_without_echo) {
    form_on_screen user;
    std::string form = user.form();
    // Nothing shows that a field without echo is open; the text waited for is on the form from the
    // start.
    user.do_and_wait("s", "late");
    user.do_and_wait("pass\x7Fs\r", "secret 4 [pass]");
    user.wait_for_form(form);
    // The first "pas" sent to the terminal must be the one in the reported result, so the letters
    // weren't shown even for a moment.
    EXPECT_EQ(user.bytes().find("pas"), user.bytes().find("pass]"));
}

TEST(text_editor, wraps_scrolls_and_keeps_what_was_typed) {
    form_on_screen user;
    user.do_and_wait("t", "four");
    // The field begins at row 4 and column 10 of the form, which is row 9 and column 20 of the
    // screen, and is ten columns wide.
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
    // Three steps right lead to the blank after "one", and erasing it joins the words.
    user.type(right + right + right + "\033[3~");
    shown("onetwo ", "three ", "four ");
    // Typing inserts here. The new word has 17 letters and no line can hold it, so it is broken
    // after nine, and the words behind it move down.
    user.type("-extraordinary ");
    shown("one-extra ", "ordinary ", "two three ");
    // Escape keeps the changes in this editor, unlike in a line: the result is the length of the
    // whole text, 17 + 1 + 3 + 1 + 5 + 1 + 4 = 32.
    user.do_and_wait(escape, "text 32 [one-extraordinary two three four]");

    user.do_and_wait("t", "four");
    // The text has 18 characters, so this empties the field. It starts with the full text again
    // when it is next opened, hence the same loop below.
    for (int i = 0; i < 18; i++) user.type("\033[3~");
    user.do_and_wait("\033[23~", "text 0 []");
    shown("    ", "    ", "    ");
    user.type("t");
    for (int i = 0; i < 18; i++) user.type("\033[3~");
    // A blank typed where the line ends must not be passed by what follows.
    user.type("one three ");
    // These ten characters fill the line to its last column; the next word must begin a new line
    // and keep the blank before it, which gives 14 in all.
    shown("one three ", "    ", "    ");
    user.type("four");
    user.do_and_wait("\033[23~", "text 14 [one three four]");
}

TEST(editors, take_and_remove_whole_characters_of_utf8_data) {
    const std::string left = "\033OD", backspace = "\x7F", erase = "\033[3~", rest = "\033[23~",
                      copy = "\x07", insert = "\033[2~", accent = "\u0308";  // of the letter before it
    form_on_screen user({.environment = {{"UTF8_DATA", "1"}}});
    // Lengths and results count bytes: é takes 2 and € takes 3, so six é fill the field of 12.
    // After eleven letters € has no room, and the x behind it is refused too although it would
    // fit, until a backspace removes the k and "xy" brings the length to 12. The 81 letters added
    // to the text of 18 make 99 of 100, which leaves no room for € either.
    const struct {
        std::string keys, result, shown;
    } cases[] = {
        {"léx\r", "line 3 [éx]", "éxd "},
        {"léééééé€a\r", "line 12 [éééééé]", "éééééé "},
        // Nothing takes the place of a letter that had no room, until an edit.
        {"labcdefghijk€xé\r", "line 11 [abcdefghijk]", "abcdefghijk "},
        {"labcdefghijk€x" + backspace + "xy\r", "line 12 [abcdefghijxy]", "abcdefghijxy "},
        {"labcdefghijke\u0301x\r", "line 11 [abcdefghijk]", "abcdefghijk "},  // two parts of one letter
        {"t" + std::string(81, 'a') + "€x" + rest, "text 99 [", "late"},
        {"lé€" + backspace + backspace + "b\r", "line 1 [b]", "bld "},
        {"l€" + erase + rest, "line 4 [€d]", "€dd "},
        {"n" + copy + copy + "\r", "narrow 5 [é€]", "é€ßab"},
        {"n" + copy + copy + copy + copy + copy + "\r", "narrow 12 [é€ßab cd]",
         "é€ßab"},  // and what isn't in sight
        {"n" + copy + copy + copy + copy + "x\r", "narrow 9 [é€ßax]", "é€"},
        {"nx" + rest, "narrow 11 [x€ßab cd]", "x€ßab"},
        {"t€é" + left + left + erase + rest, "text 20 [éone two three four]", "late"},
        {"lq" + accent + rest, "line 5 [", "ld "},
        {"l\xFC\xB0\xE9x\r", "line 1 [x]", "xld "},                  // a terminal that isn't in UTF-8
        {"lo" + accent + rest, "line 4 [öld]", "öld "},              // one letter, as from the keyboard
        {"l\u00EA\u0323" + rest, "line 5 [\u1EC7ld]", "\u1EC7ld "},  // two accents
        {"la\u00A0\u200Fb\r", "line 3 [a b]", "a b "},
        {"tx" + accent + backspace + insert + "o" + accent + rest, "text 20 [", "ne two"},
    };
    // One form serves all cases, each of which opens its field with its first key. Where the field
    // itself isn't checked, the text looked for is "late", which is there anyway.
    for (auto& one : cases) {
        user.do_and_wait(one.keys, one.result);
        EXPECT_GE(user.find(one.shown).row, 0) << one.result << user.screen();
    }
}

// What was typed unseen is replaced; everything else happens again.
TEST(form, can_be_driven_by_the_log_of_its_keys) {
    // The process number keeps runs at the same time from writing to one log.
    std::string log = testing::TempDir() + "keys_" + std::to_string(getpid());
    {
        form_on_screen user({.environment = {{"KEYS", log}}});
        user.do_and_wait("l", "old");
        user.do_and_wait("ab\x7F\x7Fxyz\r", "line 3 [xyz]");
        user.do_and_wait("s", "late");
        user.do_and_wait("pass\r", "secret 4 [pass]");
        // The q is logged as well, and so ends the second run too.
        user.type("q");
        EXPECT_EQ(user.wait_for_end(), 0);
    }
    // Input is now a file, so the demo takes its keys from the log instead of a terminal. The log
    // holds a star for each hidden letter, hence four stars in the result.
    terminal again({"sh", "-c", std::string(editing_demo_path) + " < " + log});
    EXPECT_EQ(again.wait_for_end(), 0);
    EXPECT_NE(again.bytes().find("line 3 [xyz]"), std::string::npos);
    EXPECT_NE(again.bytes().find("secret 4 [****]"), std::string::npos);
    std::remove(log.c_str());
}

TEST(form, ends_when_its_terminal_is_gone) {
    // The system continues who has lost the terminal, and a leak check that begins just then waits for ever.
    form_on_screen user({.environment = {{"ASAN_OPTIONS", "detect_leaks=0"}}});
    user.hang_up();
    // The demo's hook passes the status it is given on to exit, and for a hang-up that is the
    // number of the signal.
    EXPECT_EQ(user.wait_for_end(), SIGHUP);
}
