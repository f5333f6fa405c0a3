// Who shares the terminal with a program: others in processes of their own, and the offer to compile it.
#include <gtest/gtest.h>

#include <csignal>
#include <utility>

#include "tests/support/screen_program.h"

// The child runs once over a caller that has drawn something and once over quiet, which draws
// nothing itself.
TEST(outside_programs, take_the_screen_over_and_hand_it_back) {
    screen_program program(R"(FIELD answer PIC X
        PROCEDURE main DISPLAY "caller" @ 20,1 CALL "child" EXTERNAL DISPLAY "back" @ 21,1 ACCEPT answer @ 22,1
        END-PROCEDURE)");
    program.compile("child", R"(FIELD answer PIC X
        PROCEDURE main WINDOW @ 3,3 TO @ 8,30 DISPLAY "child" @ 4,5 ACCEPT answer @ 5,5 END-PROCEDURE)");
    program.compile("quiet", R"(PROCEDURE main CALL "child" EXTERNAL END-PROCEDURE)");
    for (const char* const term : {"xterm", "vt220"}) {  // which has no second screen
        terminal user = program.start("main", {.term = term});
        user.wait_for("child");
        user.wait_for("caller");
        // The source counts rows and columns from 1 and the terminal from 0, so @ 4,5 is {3, 4}.
        // The place is counted on the whole screen, not within the child's window.
        EXPECT_EQ(user.find("child"), (terminal::position{3, 4})) << term;
        user.type("x" + keys::enter);
        user.wait_for("back");
        // The older text has to stand beside the new one: the screen handed back keeps what the
        // caller drew before the call.
        user.wait_for("caller");
        user.type("x" + keys::enter);
        EXPECT_EQ(user.wait_for_end(), 0);
        terminal from_quiet = program.start("quiet", {.term = term});
        from_quiet.wait_for("child");
        EXPECT_EQ(from_quiet.find("child"), (terminal::position{3, 4})) << term;
        from_quiet.type("x" + keys::enter);
        EXPECT_EQ(from_quiet.wait_for_end(), 0);
    }
    // No program may leave a file behind, which can be asked only once all of them have ended.
    EXPECT_EQ(program.run("find $TMPDIR -type f"), "");
}

namespace {

// What leads away from the screen, what appears there, and what leads back.
struct way_out {
    std::string key;  // empty: an interrupt
    std::string awaited, back;
};

}  // namespace

TEST(outside_programs, leave_windows_and_help_line_as_they_were) {
    screen_program program(R"(FIELD answer PIC X
        MODE go PROMPT "Go" HELP "Go on"
        MODE halt PROMPT "Halt"
        PROCEDURE main DISPLAY "caller" @ 20,1 DO small END-PROCEDURE
        PROCEDURE small WINDOW @ 3,3 TO @ 8,30 DISPLAY "small" @ 4,5 ACCEPT answer @ 5,5 HELP "One letter"
            CONFIRM PROMPT "Good?" WINDOW CONFIRMED DO modes-of-small END-CONFIRM
        END-PROCEDURE
        SCREEN modes-of-small ALLOW go halt DETAIL DISPLAY answer @ 6,5 END-SCREEN)");
    terminal user = program.start();
    // Each way has to end where it began, since the next one starts from there.
    const way_out ways[] = {{keys::command, "Shell", keys::cancel},
                            {"\33[15~", "Print", keys::cancel},
                            {keys::info, "TTY", keys::cancel},
                            {"\33[24~", "Mail", keys::cancel},
                            {"", "Enter Y to ABORT program", "n" + keys::enter}};
    // The places build on one another: the x leads from the field to the question and the y from
    // there to the modes, so their order is fixed. The first needs no key, as the program starts
    // in it.
    const std::pair<std::string, std::string> places[] = {
        {"", "One letter"}, {"x" + keys::enter, "Enter 'Y' to confirm"}, {"y" + keys::enter, "Go on"}};
    for (const auto& [typed, help] : places) {
        press(user, typed, help);
        // Taken once for each place, after its help line has come, so that all ways are held
        // against the same screen.
        const std::string before = user.screen();
        for (const way_out& way : ways) {
            // The signal stands in for the key; press then has only the awaited text to wait for.
            if (way.key.empty()) kill(user.process(), SIGINT);
            press(user, way.key, way.awaited);
            user.type(way.back);
            user.wait_until([&] { return user.screen() == before; }, "this screen:\n" + before);
        }
    }
    user.type(keys::cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
}

TEST(outside_programs, are_offered_to_the_compiler_only_when_their_own_source_is_newer) {
    const std::string source =
        R"(FIELD answer PIC X PROCEDURE main ACCEPT answer @ 3,10 TITLE "Waiting" END-PROCEDURE)";
    const screen_program site(source);
    // With -p the sources keep their times, so the touch below makes both compiled programs newer
    // than their sources before one is set back to 2001.
    site.run("mkdir programs && cp -p main.* programs");
    // ZORPATH makes the copy in programs the one that runs. If that is old, the offer comes; if
    // only main.op6 beside it is old, the program starts and waits in its field.
    const std::pair<std::string, std::string> cases[] = {{"programs/main.op6", "TABLE OUT OF DATE"},
                                                         {"main.op6", "Waiting"}};
    for (const auto& [older, shown] : cases) {
        site.run("touch main.op6 programs/main.op6 && touch -d '1 Jan 2001' " + older);
        terminal user = site.start("main", {.environment = {{"ZORPATH", "programs"}}});
        user.wait_for(shown);
        // A negative row means that the text is not there, so the second case also fails if an
        // offer is on the screen along with the field.
        EXPECT_EQ(user.find("OUT OF DATE").row >= 0, older.starts_with("programs")) << older;
        user.hang_up();
        user.wait_for_end();
    }
}

TEST(outside_programs, are_compiled_again_without_the_dictionary_as_before) {
    const screen_program site(R"(
        OBJECT cust TYPE ISAM FILE "cust" RECORD cust-name PIC X(9) END-RECORD KEY cust-name
        PROCEDURE main ACCEPT cust-name @ 3,10 TITLE "Waiting" END-PROCEDURE)");
    // The touch comes last: it makes the program older than its source, which brings the offer.
    site.run("zordict create firm && zordict load firm main.op6 && touch -d '1 Jan 2001' main.op6");
    terminal user = site.start("main", {.environment = {{"ZORDICT", "firm"}}});
    user.wait_for("OUT OF DATE");
    user.type("y\r");
    user.wait_for("Waiting");
    user.hang_up();
    user.wait_for_end();
}
