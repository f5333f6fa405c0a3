// The screen library on every terminal that an installation describes.
#include "tests/support/terminal_harness.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

namespace {

// Runs the window demo in a modelled terminal and compares what arrives with what the demo drew.
// Most tests first wait for the "size" line, which tells that the first screen is there, and then
// type keys. The demo logs the code of a key on row 10 after the word "keys", so that row tells
// both what was read and when the key's work is done. Cells and rows come from the model; bytes()
// is searched for sequences that leave no trace in it.
const std::string demo = window_demo_path;

struct shipped_terminal : testing::TestWithParam<const char*> {};

}  // namespace

TEST_P(shipped_terminal, shows_texts_attributes_and_lines) {
    terminal user({demo}, {.term = GetParam()});
    user.wait_for("size 24 by 80");
    EXPECT_EQ(user.line(0).substr(0, 5), "plain");
    EXPECT_EQ(user.at(0, 0), (terminal_cell{.character = "p"}));
    // Column 8 is the last letter of "underline", so the attribute must reach the end of the text.
    // Comparing whole cells also proves that no other attribute is on.
    EXPECT_EQ(user.at(1, 8), (terminal_cell{.character = "e", .underline = true}));
    EXPECT_EQ(user.at(2, 0), (terminal_cell{.character = "r", .reverse = true}));
    EXPECT_EQ(user.at(3, 0), (terminal_cell{.character = "b", .blink = true}));
    EXPECT_EQ(user.at(4, 0), (terminal_cell{.character = "b", .bold = true}));
    // Lengths for substr count UTF-8 bytes: é and £ take two and € three, which makes 13 for these
    // nine characters.
    EXPECT_EQ(user.line(6).substr(0, 13), "café £5 €");
    EXPECT_EQ(user.line(7).substr(0, 33), "┌──────┬┐│◆");
    EXPECT_EQ(user.line(8).substr(0, 21), "éééééééé ?[2J") << "0x9B would begin a command";
    EXPECT_EQ(user.line(9).substr(0, 40), std::string(40, '='));
    for (int row = 0; row < 23; row++)
        EXPECT_EQ(user.find("|" + std::to_string(10000 + row).substr(1)), (terminal::position{row, 74}));
    user.wait_until([&] { return user.cursor() == terminal::position{10, 0}; }, "the cursor on line 10");
    user.type("q");
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_TRUE(user.echoes());
}

INSTANTIATE_TEST_SUITE_P(terminals, shipped_terminal,
                         testing::Values("xterm", "xterm-256color", "screen", "screen-256color", "tmux",
                                         "tmux-256color", "linux", "vt100", "vt220", "zorterm", "alacritty",
                                         "foot", "putty", "putty-256color", "rxvt-unicode-256color",
                                         "screen.xterm-256color", "xterm-color", "xterm-ghostty",
                                         "xterm-kitty"),
                         [](auto& one) {
                             std::string name = one.param;
                             for (char& character : name)
                                 if (character == '-' || character == '.') character = '_';
                             return name;
                         });

// What the model doesn't know is looked up in the bytes.
TEST(terminal, sends_dim_texts_and_repetitions) {
    terminal user({demo});
    user.wait_for("size 24 by 80");
    EXPECT_NE(user.bytes().find("\033[2mdim"), std::string::npos);
    // One = is sent and then repeated 39 times, which gives the forty on row 9.
    EXPECT_NE(user.bytes().find("=\033[39b"), std::string::npos);
}

TEST(terminal, sends_bytes_as_they_are_without_a_utf8_locale) {
    terminal user({demo}, {.environment = {{"LANG", "C"}}});
    user.wait_for("size 24 by 80");
    // The 5 is written as \x35 because a plain 5 after \xA3 would be read as part of the hex
    // escape.
    EXPECT_NE(user.bytes().find("caf\xE9 \xA3\x35"), std::string::npos);
}

TEST(terminal, keeps_columns_when_the_data_is_utf8) {
    terminal user({demo, "utf8"});
    user.wait_for("ready");
    EXPECT_EQ(user.line(0), "naïve café  then |            │");
    EXPECT_EQ(user.at(1, 0).character, "日");
    EXPECT_EQ(user.at(1, 2), (terminal_cell{.character = "本", .underline = true}));
    // Both names are two columns wide, and line() shows the second column as a blank. The
    // selectors after them take no column, so "then" follows one blank of its own and one from the
    // second name.
    EXPECT_EQ(user.line(2).substr(0, 22), "\u9089\U000E0102 \U00020BB7\U000E0100  then");
    EXPECT_EQ(user.line(3).substr(0, 10), "Zoe\u0308 then");
    // A left-to-right mark is added after the Hebrew so that 12 stays to its right, and the
    // override character before 34 is shown as ? instead of turning the digits round.
    EXPECT_EQ(user.line(4).substr(0, 23), "\u05E7\u05D5\u05DC \u05E8\u05DD\u200E  12 ?34 ")
        << "numbers keep their places";
    for (int row = 0; row < 5; row++) EXPECT_EQ(user.at(row, 30).character, "│") << row;
}

TEST(terminal, reads_keys) {
    // Characters arrive as codes of one byte: € is 128, and Ł, which has none, becomes 63, the
    // question mark. An unknown sequence vanishes whole, so ESC [1;5C followed by r gives only
    // 114, while ESC before an ordinary x gives 27 and 120.
    const struct {
        const char* typed;
        const char* shown;
    } cases[] = {
        {"a", " 97 "},         {"\033OA", " 259 "},
        {"\033[Z", " 413 "},   {"\033[24~", " 276 "},
        {"\x7F", " 263 "},     {"\r", " 13 "},
        {"é", " 233 "},        {"€Łb", " 128 63 98 "},
        {"\033x", " 27 120 "}, {"\033\033OB", " 27 258 "},
        {"\033OFe", " 101 "},  {"\033[1;5Cr", " 114 "},
        {"\033[1~", " 351 "},  {"\033[14~", " 409 "},
        {"\033", " 27 "},
    };
    terminal user({demo});
    user.wait_for("size 24 by 80");
    std::string all = "keys";
    for (auto& one : cases) {
        user.type(one.typed);
        all += one.shown;
        // The blank at the end is dropped because the next case begins with one. The two blanks in
        // the wait are those the demo writes after its last code, so a longer number can't match.
        all.pop_back();
        user.wait_for(all + "  ");
    }
}

TEST(terminal, takes_an_unknown_key_whole_from_a_slow_line) {
    terminal user({demo});
    user.wait_for("size 24 by 80");
    for (const char* part : {"\033", "[1;5C", "\033[1;", "5", "C"}) {
        user.type(part);
        std::this_thread::sleep_for(std::chrono::milliseconds(80));
    }
    user.type("r");
    user.wait_for("keys 114  ");
}

// As a program leaves it that shares it and doesn't wait.
TEST(terminal, loses_nothing_on_a_slow_line_that_refuses_what_it_cannot_take) {
    constexpr int redraws = 100;
    // The non-blocking flag belongs to the open terminal and outlasts execv, so the demo inherits
    // it. Where the flag holds, a full line refuses a write instead of waiting, and the demo has
    // to offer the rest again.
    const char* const start =
        "import os, sys; os.set_blocking(0, False); os.execv(sys.argv[1], sys.argv[1:])";
    terminal user({"python3", "-c", start, demo});
    user.wait_for("size 24 by 80");
    user.type(std::string(redraws, '\f'));
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    user.type("r");
    user.wait_for(" 114  ");
    int shown = 0;
    for (std::size_t at = 0; (at = user.bytes().find("underline", at)) != std::string::npos; ++at) ++shown;
    // One drawing at the start and one for each form feed: 101 complete texts.
    EXPECT_EQ(shown, 1 + redraws);
}

// An installation may add its own terminals.
TEST(terminal, reads_what_its_own_description_says) {
    std::string directory = testing::TempDir() + "terminals_" + std::to_string(getpid());
    std::filesystem::create_directories(directory);
    // The right key, ESC [, is the beginning of the home key, ESC [A. The mouse report gives the
    // column before the row.
    std::ofstream(directory + "/source") << "mine|a terminal with a mouse,\n"
                                            "\tam, cols#70, cup=\\E[%i%p1%d;%p2%dH, clear=\\E[H\\E[J,\n"
                                            "\tmoused1=\\E<%c;%r;, kcuf1=\\E[, khome=\\E[A,\n";
    std::string command =
        std::string(termcomp_path) + " -o " + directory + "/terminfo " + directory + "/source";
    ASSERT_EQ(std::system(command.c_str()), 0);
    terminal user({demo}, {.term = "Mine", .environment = {{"TALVEN", directory}}});
    user.wait_for("size 24 by 70");
    EXPECT_EQ(user.text(1, 0, 9), "underline");
    // The shorter key wins at once: ESC [ is 261, and the A left over is 65.
    user.type("\033[A");  // a shorter key comes first
    user.wait_for("keys 261 65  ");
    // The first report is swallowed, since the demo allows the mouse only on reading m, code 109.
    // The second, column 12 and row 5, is logged as 366@5,12, row first.
    user.type("\033<12;5;m\033<12;5;");  // the first report isn't wanted
    user.wait_for("keys 261 65 109 366@5,12");
    std::filesystem::remove_all(directory);
}

TEST(terminal, wakes_a_waiting_read) {
    terminal user({demo});
    user.wait_for("size 24 by 80");
    kill(user.process(), SIGUSR1);
    user.wait_for("keys woken");
}

TEST(terminal, tells_why_it_cannot_start) {
    const struct {
        const char* term;
        const char* lines;
        const char* message;
    } cases[] = {
        {"", "", "Terminal type not known - set TERM environment"},
        {"NoSuch", "", "Can't find TERM 'nosuch' description in '"},
        {"../x/xterm", "", "Can't find TERM '../x/xterm' description in '"},
        {"xterm", "3", "Screen size is too small"},
    };
    for (auto& one : cases) {
        terminal user({demo}, {.term = one.term, .environment = {{"LINES", one.lines}}});
        EXPECT_EQ(user.wait_for_end(), 1);
        EXPECT_NE(user.screen().find(one.message), std::string::npos) << user.screen();
        EXPECT_TRUE(user.echoes());
    }
}

// Row 10 is left out because the key log there grows with each key and would spoil a comparison of
// before and after.
static std::string all_but_the_keys(const terminal& user) {
    std::string lines;
    for (int row = 0; row < 24; row++) lines += row == 10 ? "" : user.line(row) + "\n";
    return lines;
}

TEST(terminal, is_whole_again_after_a_child_and_after_others_wrote_on_it) {
    terminal user({demo});
    user.wait_for("size 24 by 80");
    std::string before = all_but_the_keys(user);
    user.type("c");
    user.wait_for("keys 99");
    // The demo's child prints " echo " only if echo is on, as "-echo" has no blank before the
    // word. The \r\n shows that newlines are translated again as well.
    EXPECT_NE(user.bytes().find(" echo \r\nthe child"), std::string::npos) << "the child had no echo";
    EXPECT_EQ(all_but_the_keys(user), before);
    // This changes the model behind the demo's back: a text is written over row 4, and deleting a
    // line on row 9 moves the rows below it up. Only a full repaint, asked for with the form feed,
    // puts that right.
    user.spoil("\033[5;5Hsomebody writes\033[10;1H\033[Mhere");
    user.type("\f");
    user.wait_for("keys 99 12");
    EXPECT_EQ(all_but_the_keys(user), before);
}

TEST(terminal, is_whole_again_after_its_window_was_smaller) {
    terminal user({demo});
    user.wait_for("size 24 by 80");
    std::string before = all_but_the_keys(user);
    user.resize(12, 40);
    user.wait_for("keys woken");
    user.resize(24, 80);
    user.wait_until([&] { return all_but_the_keys(user) == before; }, "the whole screen");
}

TEST(terminal, hands_its_image_to_another_program) {
    std::string file = testing::TempDir() + "screen_dump_" + std::to_string(getpid());
    terminal user({demo, "", file});
    user.wait_for("size 24 by 80");
    user.type("d");
    user.wait_for("keys 100");
    struct stat status;
    ASSERT_EQ(stat(file.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    EXPECT_EQ(status.st_size, 15 + 2 * 24 * 80);

    terminal child({demo, "restore", file}, {.rows = 20, .cols = 100});
    child.wait_for("|0019");
    // Row 10 holds the key log, which differs between the two programs, so only the rows above it
    // are compared.
    for (int row = 0; row < 10; row++) EXPECT_EQ(child.line(row), user.line(row));
    EXPECT_EQ(child.at(4, 0), (terminal_cell{.character = "b", .bold = true}));
    std::remove(file.c_str());
}

// The model has no wide mode of its own, so it is wide from the start.
TEST(terminal, switches_to_wide_mode_and_back) {
    terminal user({demo}, {.term = "vt220", .cols = 132});
    user.wait_for("size 24 by 80");
    user.type("w");
    user.wait_for("...END");
    // The window is 132 columns wide and the demo writes 128 dots first, so END starts at column
    // 128.
    EXPECT_EQ(user.find("END"), (terminal::position{11, 128}));
    EXPECT_EQ(user.find("|0003"), (terminal::position{3, 74}));
    user.type("n");
    user.wait_for("keys 119 110");
    EXPECT_EQ(user.find("END").row, -1);
    EXPECT_NE(user.bytes().find("\033[?3l"), std::string::npos);
}
