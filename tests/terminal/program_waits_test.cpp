// What becomes of a program whose terminal goes away, or whose user presses the suspend key, while it waits.
#include <gtest/gtest.h>

#include "tests/support/screen_program.h"

// Both programs are compiled with these lines, so the one that counts reads the file that the
// other writes.
const std::string files = R"(FIELD i PIC 9
OBJECT posted TYPE ISAM FILE "posted" RECORD i END-RECORD KEY IS i
)";
const std::string suspend_key = "\x1A";

TEST(program_waits, a_hang_up_is_no_answer_and_commits_nothing) {
    screen_program books;
    // It prints a line for each record in the file, so empty output means that nothing was
    // committed.
    books.compile("counting",
                  files + R"(PROCEDURE main EXTRACT posted MESSAGE "posted" END-EXTRACT END-PROCEDURE)");
    const struct {
        std::string statement, shown;
    } waits[] = {
        {R"(ACKNOWLEDGE "Post it")", "Enter Y to acknowledge:"},
        {R"(MESSAGE "Post it")", "OK"},
        {"PAUSE", "OK"},
        {R"(COMMAND "sh" PARAMETERS "-c" "echo waiting; read line")", "waiting"},
        {R"(COMMAND "true" PAUSE)", "Press RETURN to continue"},
    };
    for (const auto& wait : waits) {
        // The record is inserted but not committed when the wait begins. A hang-up taken for an
        // answer would let the program reach the COMMIT, and the count below would print "posted".
        books.compile("main",
                      files +
                          "PROCEDURE main OPEN posted TRUNCATE PERMANENT TRANSACTION BEGIN INSERT posted\n" +
                          wait.statement + "\nTRANSACTION COMMIT END-PROCEDURE");
        terminal user = books.start();
        user.wait_for(wait.shown);
        user.hang_up();
        EXPECT_NE(user.wait_for_end(), 0) << wait.statement;
        EXPECT_EQ(books.run_batch("counting"), "") << wait.statement;
    }
}

// Only under a shell with job control does the system stop anything.
TEST(program_waits, the_suspend_key_stops_neither_program_nor_child) {
    screen_program job(R"(PROCEDURE main
        MESSAGE "first"
        COMMAND "sh" PARAMETERS "-c" "echo waiting; read line"
        MESSAGE "behind the child"
    END-PROCEDURE)");
    // set -m gives the program a process group of its own, as at a prompt. With exit behind it the
    // shell stays as its parent instead of being replaced by it, and passes its status on. The
    // path after the script is its $0.
    terminal user({"/bin/bash", "-c", "set -m; \"$TALVEN/bin/zorspl\" \"$0\"; exit", job.directory / "main"},
                  {.environment = {{"TALVEN", job.installation}}});
    user.wait_for("first");
    // If the key stopped the program, the return would bring no "waiting" from the child.
    user.type(suspend_key + keys::enter);
    user.wait_for("waiting");
    user.type(suspend_key);
    // The terminal echoes the key, so it has arrived while the child reads. The return after it
    // completes the line that the child waits for.
    user.wait_for("^Z");
    user.type(keys::enter);
    user.wait_for("behind the child");
    user.type(keys::enter);
    EXPECT_EQ(user.wait_for_end(), 0);
}
