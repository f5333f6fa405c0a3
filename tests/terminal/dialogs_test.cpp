// Where dialogs and the cursor stand on a real terminal.
#include <gtest/gtest.h>

#include "tests/support/terminal_harness.h"

TEST(dialogs, a_question_behind_a_wait_on_the_message_line_is_repainted) {
    terminal user({dialog_demo_path, "question"});
    user.wait_for("OK");
    user.type("\r");
    user.wait_for("Go on?");
    // The terminal is cleared behind the program's back, so only a full repaint on the form feed
    // can bring both texts back, the one under the question too.
    user.spoil("\033[H\033[2J");
    user.type("\f");
    user.wait_for("Read this");
    user.wait_for("Go on?");
    user.type("n");
    EXPECT_EQ(user.wait_for_end(), 1);
}

TEST(dialogs, buttons_of_a_list_keep_their_columns) {
    terminal user({dialog_demo_path, "list"});
    user.wait_for("OK");
    EXPECT_LT(user.find("OK").col, 20);
}

TEST(dialogs, the_cursor_goes_where_it_is_moved_without_a_read) {
    terminal user({dialog_demo_path, "cursor"});
    // No text tells when the cursor has been moved, so its position itself is waited for.
    user.wait_until([&] { return user.cursor() == terminal::position{7, 12}; }, "the cursor");
}
