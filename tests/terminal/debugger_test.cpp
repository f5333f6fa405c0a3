// A programmer at a terminal stops a program and looks at it.
#include <gtest/gtest.h>

#include "tests/support/screen_program.h"

namespace {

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
)";

struct debugger : testing::Test {
    screen_program program;
    std::unique_ptr<terminal> user;

    void SetUp() override {
        program.compile("main", source, "-dn");
        user.reset(new terminal(program.start("main", {.environment = {{"HOME", program.directory}}})));
        pass_window("Set a breakpoint at statement");
        pass_window("Set field to value given");
    }
    void pass_window(const std::string& text) {
        user->wait_for(text);
        user->wait_for("OK");
        user->type(keys::enter);
        user->wait_until_gone(text);
    }
    // Each command's answer differs from the one before.
    void talk(std::initializer_list<std::pair<const char*, const char*>> exchanges) {
        for (const auto& [command, answer] : exchanges) {
            user->type(command + keys::enter);
            user->wait_for(answer);
        }
    }
    void look(const char* command, const char* text) {
        user->type(command + keys::enter);
        pass_window(text);
    }
};

TEST_F(debugger, steps_into_and_over_routines_and_shows_and_sets_fields) {
    talk({{";", "Unknown command"},
          {";s", "main+2: open cust"},
          {"3;s", "main+5: do post_line"},
          {";sp", "main+6: insert cust"},
          {"sums[1]", "sums[1]= 10"},
          {"sums[4]", "Subscript out of range"},
          {"sums[2] = x", "Value must be numeric"},
          {"sums[2] = 7", "sums[2]=  7"},
          {"cust-name = 'Ann'", "cust_name='Ann   '"},
          {"nothing", "Name not found"},
          {";s", "main+5: do post_line"},
          {"3;s", "post_line+3: set sums[i] = (sums[i] + share)"},
          {"share", "share=20"}});
    look(";t", "BACK TRACE:");
    look(";lf s", "post_line.share");
    look(";lo", "Idx-1");
    look(";la", "Inserts");
    talk({{";sp", "Enter Y"}});
}

}  // namespace
