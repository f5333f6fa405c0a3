// A program that runs in a process of its own shares the terminal with its caller.
#include <gtest/gtest.h>

#include "tests/support/screen_program.h"

TEST(outside_programs, take_the_screen_over_and_hand_it_back) {
    screen_program program(R"(FIELD answer PIC X
        PROCEDURE main DISPLAY "caller" @ 20,1 CALL "child" EXTERNAL DISPLAY "back" @ 21,1 ACCEPT answer @ 22,1
        END-PROCEDURE)");
    program.compile("child", R"(FIELD answer PIC X
        PROCEDURE main WINDOW @ 3,3 TO @ 8,30 DISPLAY "child" @ 4,5 ACCEPT answer @ 5,5 END-PROCEDURE)");
    terminal user = program.start();
    user.wait_for("child");
    user.wait_for("caller");
    user.type("x" + keys::enter);
    user.wait_for("back");
    user.wait_for("caller");
    user.type("x" + keys::enter);
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(program.run("find $TMPDIR -type f"), "");
}
