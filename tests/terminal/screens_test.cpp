// A user's way through menus, forms, lists and boxes on every terminal, and what signals and children do to
// it.
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>

#include "tests/support/screen_picture.h"

namespace {

struct clerk : testing::TestWithParam<const char*> {
    terminal user{{clerk_demo_path}, {.term = GetParam()}};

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
    user.type("Amn\b\bnn\r");
    user.wait_until([&] { return user.at(7, 30).underline; }, "the next field to be edited");
    EXPECT_EQ(user.find("The customer's name").row, -1);
    step("Rome\r", "Correct");
    step("\r", "form 0 [Ann] [Rome]");
    EXPECT_EQ(user.line(3), "desk 3");
}

TEST_P(clerk, scrolls_lists) {
    step("", "Quit");
    step("i", "item 0");
    step("nnnnnnnn", "item 8");
    user.wait_until([&] { return user.find("item 2").row == 5; }, "item 2 on the first row");
    step("t", "list done");

    step(right() + "\r", "Files");
    step(down() + right(), "Done");
    user.wait_until([&] { return at_text("item 5").reverse; }, "item 5 to be current");
    EXPECT_FALSE(at_text("item 0").reverse);
    user.type(right() + right());
    user.wait_for("item 19");
    step(up(), "item 11");
    step("d", "file 11");

    step("m", "Mail");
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
    EXPECT_EQ(text_at(7, 25, 10), "│ one two ");
    user.wait_for("three four");
    step("zero ", "zero one");
    EXPECT_NE(user.screen().find("four"), std::string::npos);
    step("\x01", "note -5 [zero one two three four]");
}

INSTANTIATE_TEST_SUITE_P(terminals, clerk,
                         testing::Values("xterm", "xterm-256color", "screen", "screen-256color", "tmux",
                                         "tmux-256color", "linux", "vt100", "vt220", "zorterm"),
                         [](auto& one) {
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
    press_and_compare(
        user, {
                  {"",
                   {22, 0},
                   "  {r}Form{} Items Files Mail Popup Ask Tell Run Output Comp Note Wait Endless Quit{^}\n"},
                  {"f",
                   {3, 19},
                   "┌────────────────────────────────────────┐\n"
                   "│                {u}Customer{}                │\n"
                   "│                                        │\n"
                   "│  Name    {u}{^}               {}               │\n"
                   "│  City    Ber                           │\n"
                   "│                                        │\n"
                   "│                                        │\n"
                   "│                                        │\n"
                   "│                                        │\n"
                   "└────────────────────────────────────────┘\n"},
                  {"Ann\rRom\r",
                   {3, 19},
                   "┌────────────────────────────────────────┐\n"
                   "│                {u}Customer{}                │\n"
                   "│                                        │\n"
                   "│  Name    Ann                           │\n"
                   "│  City    Rom                           │\n"
                   "│                                        │\n"
                   "│                                        │\n"
                   "│         {r}Accept    {} Correct   {^}          │\n"
                   "│                                        │\n"
                   "└────────────────────────────────────────┘\n"},
                  {"\r", {23, 0}, "form 0 [Ann] [Rom]\n"},
                  {"l" + down + right,
                   {2, 19},
                   "┌────────────────────────────────────────┐\n"
                   "│                 {u}Files{}                  │\n"
                   "│                                        │\n"
                   "│ item 0    item 4    item 8             │\n"
                   "│ item 1    {r}item 5   {} item 9             │\n"
                   "│ item 2    item 6    item 10            │\n"
                   "│ item 3    item 7    item 11            │\n"
                   "│                                        │\n"
                   "│Done    {^}                                │\n"
                   "└────────────────────────────────────────┘\n"},
                  {"d", {23, 0}, "file 5\n"},
                  {"m" + down + down + right + down,
                   {2, 19},
                   "┌────────────────────────────────────────┐\n"
                   "│                  {u}Mail{}                  │\n"
                   "│                                        │\n"
                   "│ item 0             item 0              │\n"
                   "│ item 1             {r}item 1   {}           │\n"
                   "│ {r}item 2   {}          item 2              │\n"
                   "│ item 3                                 │\n"
                   "│                                        │\n"
                   "│                Done    {^}                │\n"
                   "└────────────────────────────────────────┘\n"},
                  {"d", {23, 0}, "folder 2 letter 1\n"},
                  {"p" + down,
                   {6, 29},
                   "┌──────────┐\n"
                   "│  {u}Colour{}  │\n"
                   "│Red       │\n"
                   "│{r}Green     {}│\n"
                   "│{^}Blue      │\n"
                   "└──────────┘\n"},
                  {"\r", {23, 0}, "colour 1\n"},
                  {"a",
                   {8, 29},
                   "┌───────────────────┐\n"
                   "│     {u}Question{}      │\n"
                   "│                   │\n"
                   "│Is it right?       │\n"
                   "│                   │\n"
                   "│ {r}Yes     {} No      {^} │\n"
                   "└───────────────────┘\n"},
                  {"n", {23, 0}, "answer 1\n"},
                  {"nzero ",
                   {4, 24},
                   "┌──────────────────────────────┐\n"
                   "│             {u}Note{}             │\n"
                   "│┌──────────────────┐          │\n"
                   "││ {u}zero {^}one    {}     │          │\n"
                   "││ {u}two three   {}     │          │\n"
                   "││ {u}four        {}     │          │\n"
                   "│└──────────────────┘          │\n"
                   "│                              │\n"
                   "└──────────────────────────────┘\n"},
              });
}

TEST_F(session, is_whole_after_a_child_and_after_its_output) {
    user.wait_for("Quit");
    // All but the message line.
    const auto desk = [&] { return user.screen().substr(0, user.screen().find("Quit")); };
    const std::string before = desk();
    user.type("r");
    user.wait_for("echo");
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
    kill(user.process(), SIGUSR1);
    kill(user.process(), SIGUSR1);
    user.wait_for("New mail received");
    EXPECT_NE(user.find("New mail received").row, -1);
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
    user.type("wx");
    user.wait_for("key 120");
}

TEST_F(session, takes_keys_that_were_typed_ahead) {
    user.type("a\r");  // while the line still is in the shell's mode
    user.wait_for("answer 0");
}

TEST_F(session, outlives_the_interrupt_of_a_program_whose_output_it_shows) {
    user.wait_for("Quit");
    user.type("e");
    user.wait_for("endless");
    user.type("\x10");
    user.wait_for("PRESS <ENTER>");
    user.type("\r");
    user.wait_for("stopped by 2");
}

TEST(slow_line, loses_nothing_when_signals_come) {
    std::size_t sent[2];
    for (int signals : {0, 1}) {
        terminal user({clerk_demo_path, "flood"}, {.term = "vt100"});
        user.wait_until([&] { return !user.bytes().empty(); }, "the first output");
        while (signals && user.find("drawn").row < 0) {
            for (int i = 0; i < 3; i++) {
                kill(user.process(), SIGALRM);
                usleep(500);
            }
            user.wait_until([looks = 0]() mutable { return looks++ == 1; }, "a little output");
        }
        user.wait_for("drawn");
        user.type("x");
        EXPECT_EQ(user.wait_for_end(), 0);
        sent[signals] = user.bytes().size();
    }
    EXPECT_EQ(sent[0], sent[1]);
}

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
    usleep(50000);  // the system and the key reader both tell
    kill(user.process(), SIGHUP);
    EXPECT_EQ(user.wait_for_end(), SIGHUP);
}
