// The screen library on every terminal that an installation describes.
#include "tests/terminal_harness.h"

#include <gtest/gtest.h>

namespace {

// Runs the window demo once for each listed terminal, waits for its size line, compares texts,
// attributes and line graphics in the model with what the demo draws, and checks that q ends it
// with status 0 and echo on.
const std::string demo = window_demo_path;

struct shipped_terminal : testing::TestWithParam<const char*> {};

TEST_P(shipped_terminal, shows_texts_attributes_and_lines) {
    terminal user({demo}, {.term = GetParam()});
    user.wait_for("size 24 by 80");
    EXPECT_EQ(user.line(0).substr(0, 5), "plain");
    EXPECT_EQ(user.at(0, 0), (terminal_cell{.character = "p"}));
    EXPECT_EQ(user.at(1, 8), (terminal_cell{.character = "e", .underline = true}));
    EXPECT_EQ(user.at(2, 0), (terminal_cell{.character = "r", .reverse = true}));
    EXPECT_EQ(user.at(3, 0), (terminal_cell{.character = "b", .blink = true}));
    EXPECT_EQ(user.at(4, 0), (terminal_cell{.character = "b", .bold = true}));
    // Nine bytes, not characters: é and £ take two each in UTF-8.
    EXPECT_EQ(user.line(6).substr(0, 9), "café £5");
    EXPECT_EQ(user.line(7).substr(0, 33), "┌──────┬┐│◆");
    EXPECT_EQ(user.line(9).substr(0, 40), std::string(40, '='));
    // Adding 10000 and dropping the first digit pads the number with zeros, so row 3 is looked up
    // as |0003.
    for (int row = 0; row < 23; row++)
        EXPECT_EQ(user.find("|" + std::to_string(10000 + row).substr(1)), (terminal::position{row, 74}));
    // The cursor may arrive later than the texts, so its place is waited for.
    user.wait_until([&] { return user.cursor() == terminal::position{10, 0}; }, "the cursor on line 10");
    user.type("q");
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_TRUE(user.echoes());
}

INSTANTIATE_TEST_SUITE_P(terminals, shipped_terminal,
                         testing::Values("xterm", "xterm-256color", "screen", "screen-256color", "tmux",
                                         "tmux-256color", "linux", "vt100", "vt220", "zorterm"),
                         [](auto& one) {
                             // A hyphen isn't allowed in a test name, so tmux-256color is listed
                             // as tmux_256color.
                             std::string name = one.param;
                             for (char& character : name)
                                 if (character == '-') character = '_';
                             return name;
                         });

}  // namespace
