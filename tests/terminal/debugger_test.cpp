// A programmer at a terminal stops a program and looks at it.
#include <gtest/gtest.h>

#include <memory>

#include "tests/support/screen_program.h"

namespace {

// The tests name statements by their place in a routine, such as main+5 for DO post-line and
// main+16 for the last SET. A statement added or removed moves those behind it. The last SET fails
// on purpose: i is 3 by then, and sums has no element 8.
const char* const source = R"(
FIELD i PIC 9  FIELD sums OCCURS 3 PIC 999  FIELD cust-name PIC X(6)
OBJECT cust TYPE ISAM FILE "cust" RECORD i cust-name END-RECORD KEY IS i
PROCEDURE main
  OPEN cust TRUNCATE PERMANENT
  FOR i = 1 TO 3
    DO post-line
    INSERT cust
  END-FOR
  IF i BETWEEN 1 AND 9 SET cust-name = concat("a", "b") END-IF
  SELECT * FROM cust WHERE i NOT IN (1, 2) DETAIL SET sums[1] = 0 END-SELECT
  SET sums[i + 5] = 1
END-PROCEDURE
PROCEDURE post-line
  LOCAL share PIC 99
  SET share = i * 10
  SET sums[i] = sums[i] + share
END-PROCEDURE
PROCEDURE opening
  LOCAL day-one TYPE DATE  LOCAL note PIC X(120)
  SET day-one = 1-JAN-2020
  SET note = "Съешь ещё этих мягких французских булок, да выпей чаю"
END-PROCEDURE
)";

struct debugger : testing::Test {
    screen_program program;
    // A pointer, because the terminal can start only when SetUp has prepared the program. It is
    // declared after the program and so is destroyed before it.
    std::unique_ptr<terminal> user;

    void SetUp() override {
        program.compile("main", source, "-dn");
        // This and the next line change files of the installation, so they come before the program
        // starts.
        program.run("echo \"$(id -un):9:E\" > \"$TALVEN/lib/zoruser\"");
        // conv=notrunc keeps the rest of the file: only the byte at offset 232 is replaced.
        program.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
        user.reset(new terminal(program.start("main", {.environment = {{"HOME", program.directory}}})));
        pass_window("Set a breakpoint at statement");
        pass_window("Set field to value given");
    }
    // It returns only when the text is gone. The windows at the start follow each other and both
    // show OK, so the second wait could otherwise be met by the first window.
    void pass_window(const std::string& text) {
        user->wait_for(text);
        user->wait_for("OK");
        user->type(keys::enter);
        user->wait_until_gone(text);
    }
    // Each command's answer differs from the one before.
    void talk(std::initializer_list<std::pair<const char*, const char*>> exchanges) {
        // An answer is looked for while the one before may still be on the screen; two equal ones
        // in a row would let the second wait end too early.
        for (const auto& [command, answer] : exchanges) {
            user->type(command + keys::enter);
            user->wait_for(answer);
        }
    }
    // For commands that answer in a window, which has to be closed before the next command can be
    // typed.
    void look(const char* command, const char* text) {
        user->type(command + keys::enter);
        pass_window(text);
    }
};

}  // namespace

TEST_F(debugger, steps_into_and_over_routines_and_shows_and_sets_fields) {
    // Four steps lead from main+1 to main+5, and ;sp runs the whole of post-line, which leaves 1 *
    // 10 in sums[1]. The five steps after that end inside the second call, where share is 2 * 10.
    talk({{";", "Unknown command"},
          {";s", "main+1: detail"},
          {"4;s", "main+5: do post-line"},
          {";sp", "main+6: insert cust"},
          {"sums[1]", "sums[1]= 10"},
          {"sums[4]", "Subscript out of range"},
          {"sums[2] = x", "Value must be numeric"},
          {"sums[2] = 7", "sums[2]=  7"},
          {"cust-name = 'Ann'", "cust-name='Ann   '"},
          {"nothing", "Name not found"},
          {"5;s", "post-line+3: set sums[i] = (sums[i] + share)"},
          {"share", "share=20"}});
    look(";t", "BACK TRACE:");
    look(";lf s", "post-line.share");
    look(";lo", "Idx-1");
    look(";la", "Inserts");
    // An empty command goes on to the next statement, and +99 stops at the last one, which is
    // where the breakpoint is then set. At that stop sums[2] is 27: the 7 typed in earlier and the
    // 20 of share.
    talk({{"main+9", "main+9: if i between 1 and 9"},
          {"", "main+10: set cust-name = concat('a' 'b' )"},
          {"+99", "(end) main+16"},
          {";b", "Breakpoint set"},
          {";g", "main+16: set sums[(i + 5)] = 1"},
          {"sums[2]", "sums[2]= 27"},
          {";g", "SUBSCRIPTING ERROR"},
          {"i", "i=3"},
          {";q", "This will terminate the application."}});
    user->type("y");
    EXPECT_EQ(user->wait_for_end(), 0);
}

TEST_F(debugger, watches_traces_and_shows_plans) {
    // The breakpoint stops the program in the first call only, as the second ;g runs on until
    // sums[3] changes. That happens in the third round, when it gets 3 * 10.
    talk({{"post-line+2", "post-line+2: set share = (i * 10)"},
          {";bt", "Breakpoint set"},
          {";tf", "Trace On"},
          {";w sums[3]", "Watch set"},
          {";w sums[3] > 1", "Already a watch point"},
          {";g", "post-line+2"},
          {";w share = 20", "Watch set"},  // ends with the first call
          {";g", "1 watch field(s) changed"}});
    // The notice about the watched field waits for a key; then the statement after the call is
    // shown.
    user->type(keys::enter);
    user->wait_for("main+6: insert cust");
    talk({{"i", "i=3"}});
    look(";lw", "post-line+3: set sums[i]");
    // The plan appears when the SELECT is run, so it must be asked for before the program goes on.
    talk({{";is", "SELECT information turned on"}, {";tf", "Trace Off"}});
    look(";g", "Extraction order:");
    user->wait_for("SUBSCRIPTING ERROR");
    user->type(";g" + keys::enter);
    EXPECT_EQ(user->wait_for_end(), 255);
    // The log has the traced statement once for each of the three rounds, one line each for trace
    // on and off, and is open to its owner only.
    EXPECT_EQ(
        program.run("grep -c 'post-line+2' main.log; grep -c '^... TRACE O' main.log; stat -c %a main.log"),
        "3\n2\n600\n");
}

TEST_F(debugger, is_not_entered_again_from_its_own_line) {
    talk({{";s", "main+1: detail"}});
    user->type(keys::info);
    user->wait_for("Enter debugger");
    user->type("y" + keys::enter);
    user->wait_until_gone("Enter debugger");
    // After the question the next step is still from main+1 to main+2. The routine opening is
    // never called, yet its statements can be shown. The date appears as a count of days from 1
    // January 1900 as day 0: 120 * 365 + 29 leap days = 43829.
    talk({{";s", "main+2: open cust"}, {"opening+2", "set day-one = 43829"}, {"", "мягких французских булок"}});
    user->type("x");  // a long line stays while the next command is typed
    user->wait_for("да выпей ча x");
}

// Compiled with the same options as above but run without a terminal, the program must print its
// message and nothing of the debugger's.
TEST(debugger_in_batch, never_stops) {
    screen_program program;
    program.compile("main", R"(PROCEDURE main MESSAGE "done" END-PROCEDURE)", "-dn");
    EXPECT_EQ(program.run_batch(), "done\n");
}
