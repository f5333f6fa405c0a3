// A user's way through menus, forms, lists and boxes on every terminal, and what signals and children do to
// it.
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>

#include "tests/support/screen_changes.h"

namespace {

// Runs a clerk program in a modelled terminal: type() sends keys, the tests wait for a text, then
// check rows, cells, attributes or the raw bytes. The clerk fixture repeats its walks on ten
// terminal names, while session uses the harness's default terminal for whole screens, signals and
// child programs. The wait has to come before the check, since the program draws in its own time
// and the old screen may still be there. A fixture starts its program afresh for each test, so no
// screen state passes from one to the next.
struct clerk : testing::TestWithParam<const char*> {
    terminal user{{clerk_demo_path}, {.term = GetParam()}};

    // The three plain names send ESC [ before the letter, the others ESC O: down is ESC [ B on
    // linux and ESC O B on xterm.
    std::string arrow(char direction) const {
        const std::string term = GetParam();
        const bool plain = term == "linux" || term == "vt220" || term == "zorterm";
        return std::string(plain ? "\x1b[" : "\x1bO") + direction;
    }
    std::string up() const { return arrow('A'); }
    std::string down() const { return arrow('B'); }
    std::string right() const { return arrow('C'); }

    // Types the keys and waits for the text.
    void step(const std::string& keys, const std::string& text) {
        user.type(keys);
        user.wait_for(text);
    }
    // Joins single cells, so col and length count columns, where a substring of line() counts
    // bytes. A frame character is one cell but three bytes in UTF-8.
    std::string text_at(int row, int col, int length) const {
        std::string text;
        for (int i = 0; i < length; i++) text += user.at(row, col + i).character;
        return text;
    }
    terminal_cell at_text(const std::string& text) const {
        const auto place = user.find(text);
        return user.at(place.row, place.col);
    }
};

}  // namespace

TEST_P(clerk, fills_a_form) {
    step("", "Quit");
    EXPECT_TRUE(at_text("Form").reverse);
    step("f", "The customer's name");
    EXPECT_EQ(user.line(3), "desk 3             ┌────────────────────────────────────────┐");
    EXPECT_TRUE(at_text("Customer").underline);
    step("\r", "Data mandatory");
    user.type("\r");
    user.wait_until_gone("Data mandatory");
    // Two backspaces take m and n off Amn, and nn then makes it Ann.
    user.type("Amn\b\bnn\r");
    // The town's field starts at row 7, column 30. Its underline shows that it is open, so Rome
    // isn't typed before that.
    user.wait_until([&] { return user.at(7, 30).underline; }, "the next field to be edited");
    EXPECT_EQ(user.find("The customer's name").row, -1);
    step("Rome\r", "Correct");
    step("\r", "form 0 [Ann] [Rome]");
    EXPECT_EQ(user.line(3), "desk 3");
}

TEST_P(clerk, scrolls_lists) {
    step("", "Quit");
    step("i", "item 0");
    // Eight n's lead from item 0 to item 8. The list scrolls by two for that, which leaves item 2
    // on the first row, row 5.
    step("nnnnnnnn", "item 8");
    user.wait_until([&] { return user.find("item 2").row == 5; }, "item 2 on the first row");
    step("t", "list done");

    step(right() + "\r", "Files");
    // The items run down columns of four: down goes from item 0 to item 1, and right adds four,
    // giving item 5.
    step(down() + right(), "Done");
    user.wait_until([&] { return at_text("item 5").reverse; }, "item 5 to be current");
    EXPECT_FALSE(at_text("item 0").reverse);
    user.type(right() + right());
    user.wait_for("item 19");
    step(up(), "item 11");
    step("d", "file 11");

    step("m", "Mail");
    // Two downs choose folder 2, right goes over to the letters, and the last down chooses letter
    // 1. Letter 0 is on row 5, so letter 1 is on row 6.
    step(down() + down() + right() + down(), "Done");
    user.wait_until([&] { return user.at(6, 40).reverse; }, "the second letter to be current");
    EXPECT_EQ(text_at(7, 21, 6), "item 2");
    EXPECT_EQ(text_at(7, 40, 6), "item 2");
    step("d", "folder 2 letter 1");
}

TEST_P(clerk, answers_and_edits_a_wrapped_text) {
    step("", "Quit");
    step("p", "Green");
    step(down() + "\r", "colour 1");
    step("a", "Is it right?");
    step("n", "answer 1");
    step("t", "is lost.");
    step("\r", "told");
    step("n", "three");
    // The ten cells are the frame, a blank and the text from column 27. A text line is twelve
    // columns wide, so "one two three" with its thirteen characters breaks before "three".
    EXPECT_EQ(text_at(7, 25, 10), "│ one two ");
    user.wait_for("three four");
    // Typing at the start pushes the words along until the lines are "zero one", "two three" and
    // "four". The last word moves to a third line and must still be visible.
    step("zero ", "zero one");
    EXPECT_NE(user.screen().find("four"), std::string::npos);
    // The note comes back as one line with single blanks, so the breaks seen on the screen are not
    // part of the text.
    step("\x01", "note -5 [zero one two three four]");
}

INSTANTIATE_TEST_SUITE_P(terminals, clerk,
                         testing::Values("xterm", "xterm-256color", "screen", "screen-256color", "tmux",
                                         "tmux-256color", "linux", "vt100", "vt220", "zorterm"),
                         [](auto& one) {
                             // Test names may hold only letters, digits and underscores, so
                             // xterm-256color becomes xterm_256color.
                             std::string name = one.param;
                             for (char& character : name)
                                 if (character == '-') character = '_';
                             return name;
                         });

namespace {

struct session : testing::Test {
    terminal user{{clerk_demo_path}};
};

}  // namespace

TEST_F(session, shows_its_windows_whole) {
    const std::string down = "\x1bOB", right = "\x1bOC";
    // An entry holds the keys to type and the rows that differ afterwards. {r2-5} means columns 2
    // to 5 in reverse, u means underlined and ^77 is the cursor's column; Form, after two blanks,
    // fills columns 2 to 5. The pattern at the end masks the desk's row numbers: "desk 10", "desk
    // 3 " and "desk..." are seven characters long, so what stands to their right keeps its column.
    expect_looks(user,
                 {
                     {"", R"(
0-20|desk...
22|  Form Items Files Mail Popup Ask Tell Run Output Comp Note Wait Endless Quit  {r2-5} ^77)"},
                     {"f", R"(
3|desk...            ┌────────────────────────────────────────┐
4|desk...            │                Customer                │  {u36-43}
5|desk...            │                                        │
6|desk...            │  Name                                  │  {u30-44} ^30
7|desk...            │  City    Ber                           │
8-11|desk...            │                                        │
12|desk...            └────────────────────────────────────────┘
22|  Form Items Files Mail Popup Ask Tell Run Output Comp Note Wait Endless Quit  {u2-5}
23|The customer's name)"},
                     {"Ann\rRom\r", R"(
6|desk...            │  Name    Ann                           │
7|desk...            │  City    Rom                           │
10|desk...            │         Accept     Correct             │  {r29-38} ^50
23|)"},
                     {"\r", R"(
3-12|desk...
22|  Form Items Files Mail Popup Ask Tell Run Output Comp Note Wait Endless Quit  {r2-5} ^77
23|form 0 [Ann] [Rom])"},
                     {"l" + down + right, R"(
2|desk...            ┌────────────────────────────────────────┐
3|desk...            │                 Files                  │  {u37-41}
4|desk...            │                                        │
5|desk...            │ item 0    item 4    item 8             │
6|desk...            │ item 1    item 5    item 9             │  {r31-39}
7|desk...            │ item 2    item 6    item 10            │
8|desk...            │ item 3    item 7    item 11            │
9|desk...            │                                        │
10|desk...            │Done                                    │ ^28
11|desk...            └────────────────────────────────────────┘
22|  Form Items Files Mail Popup Ask Tell Run Output Comp Note Wait Endless Quit  {u13-17}
23|)"},
                     {"d", R"(
2-11|desk...
22|  Form Items Files Mail Popup Ask Tell Run Output Comp Note Wait Endless Quit  {r13-17} ^77
23|file 5)"},
                     {"m" + down + down + right + down, R"(
2|desk...            ┌────────────────────────────────────────┐
3|desk...            │                  Mail                  │  {u38-41}
4|desk...            │                                        │
5|desk...            │ item 0             item 0              │
6|desk...            │ item 1             item 1              │  {r40-48}
7|desk...            │ item 2             item 2              │  {r21-29}
8|desk...            │ item 3                                 │
9|desk...            │                                        │
10|desk...            │                Done                    │ ^44
11|desk...            └────────────────────────────────────────┘
22|  Form Items Files Mail Popup Ask Tell Run Output Comp Note Wait Endless Quit  {u19-22}
23|)"},
                     {"d", R"(
2-11|desk...
22|  Form Items Files Mail Popup Ask Tell Run Output Comp Note Wait Endless Quit  {r19-22} ^77
23|folder 2 letter 1)"},
                     {"p" + down, R"(
6|desk...                      ┌──────────┐
7|desk...                      │  Colour  │  {u32-37}
8|desk...                      │Red       │
9|desk...                      │Green     │  {r30-39}
10|desk...                      │Blue      │ ^30
11|desk...                      └──────────┘
22|  Form Items Files Mail Popup Ask Tell Run Output Comp Note Wait Endless Quit  {u24-28}
23|)"},
                     {"\r", R"(
6-11|desk...
22|  Form Items Files Mail Popup Ask Tell Run Output Comp Note Wait Endless Quit  {r24-28} ^77
23|colour 1)"},
                     {"a", R"(
8|desk...                      ┌───────────────────┐
9|desk...                      │     Question      │  {u35-42}
10|desk...                      │                   │
11|desk...                      │Is it right?       │
12|desk...                      │                   │
13|desk...                      │ Yes      No       │  {r31-38} ^48
14|desk...                      └───────────────────┘
22|  Form Items Files Mail Popup Ask Tell Run Output Comp Note Wait Endless Quit  {u30-32}
23|)"},
                     {"n", R"(
8-14|desk...
22|  Form Items Files Mail Popup Ask Tell Run Output Comp Note Wait Endless Quit  {r30-32} ^77
23|answer 1)"},
                     {"nzero ", R"(
4|desk...                 ┌──────────────────────────────┐
5|desk...                 │             Note             │  {u38-41}
6|desk...                 │┌──────────────────┐          │
7|desk...                 ││ zero one         │          │  {u27-38} ^32
8|desk...                 ││ two three        │          │  {u27-38}
9|desk...                 ││ four             │          │  {u27-38}
10|desk...                 │└──────────────────┘          │
11|desk...                 │                              │
12|desk...                 └──────────────────────────────┘
22|  Form Items Files Mail Popup Ask Tell Run Output Comp Note Wait Endless Quit  {u55-58}
23|)"},
                 },
                 std::regex("(desk)( [0-9]{2}| [0-9] ?)"));
}

TEST_F(session, is_whole_after_a_child_and_after_its_output) {
    user.wait_for("Quit");
    // All but the message line.
    const auto desk = [&] { return user.screen().substr(0, user.screen().find("Quit")); };
    const std::string before = desk();
    user.type("r");
    user.wait_for("echo");
    // The child needs a line that echoes, so the program must have given up its own line mode
    // before starting it.
    EXPECT_TRUE(user.echoes());
    user.type("\n");
    user.wait_for("back");
    EXPECT_EQ(desk(), before);
    user.type("o");
    user.wait_for("More to come");
    for (int page = 0; page < 4; page++) user.type("\r");
    user.wait_for("30");
    user.type("\r");
    user.wait_for("shown");
    EXPECT_EQ(desk(), before);
}

TEST_F(session, shows_a_notice_only_where_nothing_is_half_done) {
    user.wait_for("Quit");
    user.type("c");
    user.wait_for("computing");
    // Both signals come in the middle of the computing. The notice has to wait until "computed" is
    // out, and two signals must give one notice.
    kill(user.process(), SIGUSR1);
    kill(user.process(), SIGUSR1);
    user.wait_for("New mail received");
    EXPECT_NE(user.find("New mail received").row, -1);
    // Equal first and last places mean that the text was sent once. The bytes also keep what was
    // overwritten later, which the screen can't show.
    EXPECT_EQ(user.bytes().find("New mail"), user.bytes().rfind("New mail"));
    EXPECT_LT(user.bytes().find("computed"), user.bytes().find("New mail"));
    kill(user.process(), SIGABRT);  // and while it waits for a key
    user.wait_for("Diary appointment warning");
    user.type("q");
    EXPECT_EQ(user.wait_for_end(), 0);
}

TEST_F(session, unwinds_when_the_user_stops_all) {
    user.wait_for("Quit");
    user.type("i");
    user.wait_for("Take");
    // Ctrl-K leaves the open list altogether: row 5, where its items were, shows the desk again,
    // and the menu takes the next key.
    user.type("\x0b");
    user.wait_for("stopped");
    EXPECT_EQ(user.line(5), "desk 5");
    user.type("a");
    user.wait_for("Is it right?");
}

TEST_F(session, ends_a_wait_at_the_program_s_own_timeout) {
    user.wait_for("Quit");
    user.type("w\x0c");  // drawing the screen again doesn't end the wait
    user.wait_for("key -21");
    // A key that comes in time is returned instead of the timeout's -21; x is code 120.
    user.type("wx");
    user.wait_for("key 120");
}

// In the shell's mode the line normally turns a carriage return into a newline, so Enter must work
// in that form too and take the first button, answer 0. Switching modes must not discard waiting
// input, or both keys would be lost.
TEST_F(session, takes_keys_that_were_typed_ahead) {
    user.type("a\r");  // while the line still is in the shell's mode
    user.wait_for("answer 0");
}

TEST_F(session, outlives_the_interrupt_of_a_program_whose_output_it_shows) {
    user.wait_for("Quit");
    user.type("e");
    user.wait_for("endless");
    // Ctrl-P interrupts the endless program with SIGINT, number 2. The program showing the output
    // has to survive that and report it after Enter.
    user.type("\x10");
    user.wait_for("PRESS <ENTER>");
    user.type("\r");
    user.wait_for("stopped by 2");
}

TEST(slow_line, loses_nothing_when_signals_come) {
    // Bytes sent without signals at index 0, with them at index 1. The drawing is the same, so a
    // write that is cut short and not continued, or is begun again, shows as a difference.
    std::size_t sent[2];
    for (int signals : {0, 1}) {
        terminal user({clerk_demo_path, "flood"}, {.term = "vt100"});
        // Until a program sets a handler, SIGALRM ends it, so the signals start only once it is
        // drawing.
        user.wait_until([&] { return !user.bytes().empty(); }, "the first output");
        while (signals && user.find("drawn").row < 0) {
            for (int i = 0; i < 3; i++) {
                kill(user.process(), SIGALRM);
                usleep(500);
            }
            // False on the first look and true on the second, so the wait goes round once and lets
            // some output through before the next three signals. The count lives in the lambda,
            // hence mutable.
            user.wait_until([looks = 0]() mutable { return looks++ == 1; }, "a little output");
        }
        user.wait_for("drawn");
        user.type("x");
        EXPECT_EQ(user.wait_for_end(), 0);
        sent[signals] = user.bytes().size();
    }
    EXPECT_EQ(sent[0], sent[1]);
}

// The shell is there for the pipe: keys come from printf while the output still goes to the
// terminal. Bytes above 127 are negative codes: octal 374 is 252, less 256 gives -4, which
// finishes the form, and octal 377 is 255 and gives -1, which cancels the popup.
TEST(piped_keys, are_signed_key_codes) {
    // Ask: No. Form: a name, Enter, the rest of the town, finish. Popup: cancel. Then quit.
    terminal user({"sh", "-c", std::string("printf 'anfAnn\\0\\6\\374p\\377q' | ") + clerk_demo_path});
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_NE(user.bytes().find("answer 1"), std::string::npos);
    EXPECT_NE(user.bytes().find("form -4 [Ann] [Bern]"), std::string::npos);
    EXPECT_NE(user.bytes().find("colour -1"), std::string::npos);
}

TEST_F(session, gives_the_terminal_back_when_it_is_ended) {
    user.wait_for("Quit");
    kill(user.process(), SIGTERM);
    EXPECT_EQ(user.wait_for_end(), SIGTERM);
    EXPECT_TRUE(user.echoes());
    EXPECT_EQ(user.find("desk").row, -1);  // the shell's own screen is back
}

TEST_F(session, ends_in_order_when_told_twice_that_the_line_is_gone) {
    user.wait_for("Quit");
    user.type("c");
    user.wait_for("computing");
    kill(user.process(), SIGHUP);
    // The pause lets the program begin its ending, so the second SIGHUP comes in the middle of it
    // and must neither hang it nor change the result.
    usleep(50000);  // the system and the key reader both tell
    kill(user.process(), SIGHUP);
    EXPECT_EQ(user.wait_for_end(), SIGHUP);
}
