/*
 * Runs small compiled programs that report to a window and checks what the user sees, when the
 * window waits for OK and what is left on disk. Each test builds its program, starts it on a
 * terminal and waits for a text before it types, so that no key arrives early.
 */
#include <gtest/gtest.h>

#include "tests/support/screen_program.h"

TEST(report_window, waits_for_ok_at_each_full_window_and_at_the_end) {
    const screen_program program(R"(
FIELD n PIC 99
PROCEDURE main
  REPORT TO-SCREEN DEPTH 0
  FOR n = 1 TO 30 PRINT "row" n "." END-FOR
  PAGE
  PRINT "sum" ascii-char(25) NO-NEWLINE
END-PROCEDURE)");
    terminal user = program.start();
    user.wait_for(" OK");
    EXPECT_EQ(user.line(0), "row  1 .");
    // Lines count from 0, so a full window holds 22 rows and the other eight follow after OK.
    EXPECT_EQ(user.line(21), "row 22 .");
    EXPECT_EQ(user.find("row 23").row, -1);
    user.type(keys::enter);
    user.wait_for("row 30");
    user.wait_for(" OK");
    EXPECT_EQ(user.line(0), "row 23 .");
    user.type(keys::enter);
    user.wait_for("Report finished");
    EXPECT_EQ(user.line(0), "sum |");
    user.type(keys::enter);
    EXPECT_EQ(user.wait_for_end(), 0);
    // No spool or XML file may be left behind. grep fails when it counts 0, hence the "|| true".
    EXPECT_EQ(program.run("ls | grep -c 'xml\\|#P' || true"), "0\n");
}

TEST(report_window, comes_back_in_front_of_other_windows) {
    screen_program program(R"(
MENU main
  OPTION "Run" @ 10,1
    REPORT TO-SCREEN WIDTH 6
    PRINT "first"  CALL "child"  PRINT "second"  CALL "child"
    REPORT FINISHED
END-MENU)");
    program.compile("child", "PROCEDURE main END-PROCEDURE");
    terminal user = program.start();
    for (int round = 0; round < 2; ++round) {
        user.wait_for("Run");
        user.type("r");
        user.wait_for(" OK");
        EXPECT_EQ(user.line(0) + user.line(1) + user.line(9), "firstsecond");
        user.type(keys::enter);
        user.wait_until_gone("first");
    }
}

TEST(report_window, goes_on_beside_other_reports) {
    screen_program program(R"(
PROCEDURE main
  REPORT TO-SCREEN
  REPORT NAME notes FILE "notes.txt" NO-XML NO-MESSAGE
  PRINT "first"  PRINT "a note" ON notes  CALL "child"  PRINT "second"
  REPORT FINISHED ON notes
  PRINT "third"
END-PROCEDURE)");
    program.compile("child", "PROCEDURE main REPORT TO-SCREEN PRINT 'inner' END-PROCEDURE");
    terminal user = program.start();
    user.wait_for("inner");
    user.wait_for(" OK");
    user.type(keys::enter);
    user.wait_for("third");
    user.wait_for(" OK");
    // The note must not show among the lines in the window, nor may the child's report have
    // disturbed them.
    EXPECT_EQ(user.line(0) + user.line(1) + user.line(2), "firstsecondthird");
    user.type(keys::enter);
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(program.run("cat notes.txt"), "a note\n");
}

TEST(report_window, user_may_spool_what_no_printer_takes) {
    const screen_program program(R"(
PROCEDURE main REPORT "Bill" DIRECT TO "nowhere" NO-XML PRINT "pay" END-PROCEDURE)");
    terminal user = program.start();
    user.wait_for("nowhere");
    user.type(keys::enter);
    user.wait_for("Spool instead?");
    user.type(keys::enter);
    user.wait_for("SPOOLING: ");
    user.type(keys::enter);
    EXPECT_EQ(user.wait_for_end(), 0);
    // The heading line comes first, and a form feed opens the page. The backslash keeps the shell
    // from reading # as a comment.
    EXPECT_EQ(program.run("head -1 \\#P*; tail -1 \\#P*"), " Bill\n\fpay\n");
}
