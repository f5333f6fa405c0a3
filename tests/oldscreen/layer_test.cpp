// The mail program's screen layer as its user meets it.
#include <gtest/gtest.h>

#include <csignal>
#include <regex>

#include "tests/support/screen_program.h"

namespace {

const std::string f1 = "\33OP", f2 = "\33OQ", f3 = "\33OR", f4 = "\33OS", f6 = "\33[17~", f11 = "\33[23~";
using keys::cancel, keys::down, keys::left, keys::right, keys::up;

// The demo runs in the site's folder, so files that a test writes there, such as commands, are
// found by their bare names. A scene is ready for keys once its first top line is shown.
struct scene : terminal {
    scene(const screen_program& site, const std::string& name,
          std::map<std::string, std::string> environment = {}, const std::string& first_shown = "#0")
        : terminal({"env", "-C", site.directory, layer_demo_path, name},
                   {.environment = at_site(site, environment)}) {
        wait_for(first_shown);
    }
    // insert keeps a value that is already there, so a test's own setting wins over these three.
    static std::map<std::string, std::string> at_site(const screen_program& site,
                                                      std::map<std::string, std::string> own) {
        own.insert({{"TALVEN", site.installation}, {"DISPLAY", ""}, {"SHELL", "/bin/sh"}});
        return own;
    }
    // The rounds are counted here, so a test that ends a round in another way can't go on with
    // this. The full stop closes the result: without it a wait for "1" would also be content with
    // "10".
    void expect(const std::string& keys, const std::string& result) {
        type(keys);
        wait_for("#" + std::to_string(++round) + " " + result + ".");
    }
    int round = 0;
};

struct old_screens : testing::Test {
    screen_program site;
};

// With a mouse and the run-program key, and with scripts in place of the programs that keys start.
struct equipped_screens : old_screens {
    const std::string run_key = "\33R";

    // rm without -r takes away links, not folders, so what they led to stays and the site gets its
    // own. The script prints its name and arguments and then waits for a line, so a test sees how
    // it was started.
    equipped_screens() {
        site.write_file(
            "source",
            "xterm|with a mouse,\n\tam, xenl, cup=\\E[%i%p1%d;%p2%dH, clear=\\E[H\\E[J, rev=\\E[7m,\n"
            "\tsgr0=\\E[m, kf5=\\E[15~, krcmnd=\\ER,\n"
            "\tmoused1=\\Ed%r;%c;, mouseu1=\\Eu%r;%c;, mousec1=\\Ec%r;%c;,\n");
        site.write_file("script", "#!/bin/sh\necho \"${0##*/}: $*.\"; read line\n");
        site.run("rm ../bin ../terminfo; mkdir ../bin; " termcomp_path
                 " -o ../terminfo source; chmod +x script;"
                 "cp script ../bin/zorspl; mv script ../bin/zorprint; rm source");
    }
    // The letter and the row are joined first, as "\33" + what would only move a pointer. For d, 3
    // and 3 the escape is followed by d3;3;.
    static std::string mouse(char what, int row, int col) {
        return "\33" + (what + std::to_string(row)) + ";" + std::to_string(col) + ";";
    }
    static std::string press(int row, int col) { return mouse('d', row, col) + mouse('u', row, col); }
};

}  // namespace

// The rounds of a scene run in one program, while the demo sets its variables anew in each. Eleven
// digits in a field of ten leave 10. In the bar f moves from file to Find, since both begin with
// it, and p takes its only option at once.
TEST_F(old_screens, keys_give_these_results) {
    const struct {
        const char* scene;
        std::vector<std::pair<std::string, std::string>> rounds;
    } cases[] = {
        {"field",
         {{"ab\bc\r", "2 ac"},
          {"\r", "0 -"},
          {"x\t", "1 x"},
          {f1, "-2 -"},
          {"N" + f11, "8 Nld text"},
          {"12345678901\r", "10 1234567890"},
          {f2 + "\rz\r", "1 z"},
          {f2 + cancel, "-5 -"}}},
        {"timed", {{"", "-21"}}},
        {"bar",
         {{"\r", "1"},
          {left + "\r", "4"},
          {"p", "3"},
          {"f\r", "2"},
          {"s\r", "1"},
          {"    \r", "1"},
          {down, "-8"},
          {f4, "-4"}}},
        {"block", {{down + "\r", "4"}, {right + down + "\r", "2"}, {left + "\r", "4"}, {f1, "-2"}}},
        {"arrow", {{"\r", "-3"}, {"f", "1"}, {"z" + right, "-9"}}},
        {"box", {{"\r", "1"}, {"y", "0"}, {cancel, "-1"}}},
        {"form",
         {{"Ann  \rRome\r\ra", "0 Ann,Rome,7890 2"},
          {"Bob\r" + f2 + "8\ra", "0 Bob,Paris,8 2"},
          {"Al\r" + up + "Cy\rOslo" + f4 + "a", "0 Cy,Oslo,7890 2"},  // back over the hidden field
          {"Di" + f4 + "Bern\r\ra", "0 Di,Bern,7890 2"},              // the finish stops at a missing entry
          {"Flo\rUlm\r" + f11 + "a", "0 Flo,Ulm,7890 2"},
          {"Gil\rUlm\r5" + f11 + "a", "0 Gil,Ulm,5890 2"},
          {"Hal\rUlm\r5\7\ra", "0 Hal,Ulm,5890 2"},
          {"Ed\rUlm\r\rc" + up + "9\r", "0 Ed,Ulm,9 2"}}},  // up wraps when correcting
        {"list", {{down + down + down + "t", "3"}, {f4 + f4 + "t", "6"}, {down + "rt", "2"}}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.scene);
        scene user(site, one.scene);
        for (const auto& [keys, result] : one.rounds) user.expect(keys, result);
    }
}

// The second round's result follows the first without a key, so a wait for the first could miss
// it; only the one that stays is awaited.
TEST_F(old_screens, a_finish_after_typing_comes_with_the_next_field) {
    scene user(site, "field");
    user.wait_for("Type a name");
    user.type("a" + f4);
    user.wait_for("#2 -4 -.");
}

TEST_F(old_screens, without_single_keystrokes_a_hot_letter_only_moves) {
    scene user(site, "bar", {{"ZORSINGLEKEY", "n"}});
    user.wait_for("Files it");
    user.wait_for("Quit");
    EXPECT_EQ(user.line(21), "        File Find Copy & go");
    EXPECT_TRUE(user.at(21, 8).reverse);
    user.expect("p" + right + "\r", "4");
}

TEST_F(old_screens, an_error_is_confirmed_before_the_line_is_used_again_and_a_notice_waits_for_that) {
    scene user(site, "messages");
    user.wait_for("PRESS <ENTER>");
    EXPECT_EQ(user.find("PRESS <ENTER>"), (terminal::position{23, 65}));
    EXPECT_EQ(user.line(23).size(), 79u);
    user.type("x\r");
    user.wait_for("100% done");
    user.expect("k", "107");
    user.wait_for("PRESS <ENTER>");
    kill(user.process(), SIGUSR1);
    user.type("\r");
    user.wait_for("New mail received");
}

TEST_F(old_screens, a_notice_leaves_a_half_typed_field_alone) {
    scene user(site, "field");
    user.type("ab");
    user.wait_for("abd text");
    // SIGABRT would end a program that doesn't catch it; here it brings the appointment warning.
    kill(user.process(), SIGABRT);
    user.wait_for("Diary appointment warning");
    // The field's column 10 counts from 1 and the cursor from 0, so two typed letters put it at 9
    // + 2 = 11.
    user.wait_until([&] { return user.cursor() == terminal::position{4, 11}; }, "the cursor in the field");
    user.expect("c\r", "3 abc");
}

TEST_F(old_screens, a_lost_terminal_ends_the_program) {
    scene user(site, "form");
    user.wait_for("Town");
    user.hang_up();
    EXPECT_EQ(user.wait_for_end(), SIGHUP);
}

TEST_F(old_screens, windows_beneath_a_removed_one_come_back_and_handles_stay) {
    scene user(site, "stacked");
    // Row 3, column 4 was a corner of the removed window and lies inside the lower one; row 8,
    // column 6 is a corner of the upper one, which must remain.
    user.wait_until([&] { return user.at(3, 4).character == " " && user.at(8, 6).character != " "; },
                    "two windows");
    EXPECT_NE(user.at(5, 6).character, " ");  // the border of the cleared rows
    user.expect("\r", "1 -1");
}

TEST_F(old_screens, a_list_keeps_its_borders_and_marker_when_a_row_is_removed) {
    scene user(site, "list");
    user.wait_for("item 2");
    const std::string border = user.at(5, 0).character, marker = user.at(3, 1).character;
    // Item 0 is on row 3, so Down marks item 1 on row 4. Its removal brings item 2 under the
    // marker and item 3 to row 5.
    user.type(down + "r");
    user.wait_until([&] { return user.text(5, 2, 6) == "item 3" && user.at(4, 1).character == marker; },
                    "the rows");
    EXPECT_NE(marker, " ");
    EXPECT_EQ(user.at(3, 1).character, " ");
    EXPECT_EQ(user.text(4, 2, 6), "item 2");
    EXPECT_EQ(user.at(5, 19).character, border);
    EXPECT_EQ(user.find("Remove").row, 7);
}

TEST_F(old_screens, the_browser_walks_filters_and_refuses) {
    // echo adds a newline to its four digits, which makes the 5 bytes looked for below.
    site.run("mkdir -p 'sub dir/inner'; cd 'sub dir'; echo 1234 > b.txt; touch A.enq '#P0001' 'x#y' .hidden");
    scene user(site, "browser");
    user.wait_for("sub dir/");
    user.type(down + "\r");
    user.wait_for("x#y");
    EXPECT_LT(user.find("inner/").row, user.find("#P0001").row);
    EXPECT_LT(user.find("A.enq").row, user.find("b.txt").row);
    EXPECT_EQ(user.find(".hidden").row, -1);
    EXPECT_TRUE(
        std::regex_search(user.line(user.find("b.txt").row), std::regex(R"(b\.txt +\w+ +\d+ \d\d:\d\d +5)")));
    user.type("da b\r");
    user.wait_for("Spaces are not allowed in the directory name");
    user.type("\r" + cancel + "t" + down + "\r");
    user.wait_until_gone("x#y");
    user.type("et.x\r");
    user.wait_for("Only alphanumeric characters");
    user.type("\rtxt\ra");
    user.wait_for("User Defined Extension (*.txt)");
    user.type(down + down + "\r");
    user.wait_for("Chosen: /sub dir/b.txt");
}

TEST_F(old_screens, commands_are_paged_and_the_screen_comes_back) {
    // The first line has ~ between its parts because its command contains |. The 9 of secret keeps
    // it off the list.
    site.write_file("commands", "count~seq 30 | cat~0~~w~Counts\nsecret|true|9\nnowhere|true|0|/no/such\n");
    scene user(site, "field", {{"ZORCMND", "commands"}});
    user.type("ab" + f3);
    user.wait_for("Counts");
    user.wait_for("Command");
    EXPECT_EQ(user.find("secret").row, -1);
    EXPECT_EQ(user.find("Shell"), (terminal::position{4, 2}));
    user.type("\r");
    user.wait_for("PRESS <RETURN> - MORE TO COME");
    // Rows 0 to 22 take 1 to 23 and the last row the prompt; the rest, 24 to 30, ends on row 6 of
    // the next page.
    EXPECT_EQ(user.line(22), "23");
    user.type("\r");
    user.wait_until([&] { return user.line(6) == "30" && user.line(23).ends_with("PRESS <RETURN>"); },
                    "the last page");
    user.type("\r");
    user.wait_for("abd text");
    user.wait_for("Type a name");
    user.type(f3 + "n");
    user.wait_for("Can't change directory to '/no/such'");
    user.type("\r");
    user.wait_for("Type a name");
    user.type(f3 + down + down + down + "\r");
    user.wait_for("COMMAND:");
    EXPECT_EQ(user.find("COMMAND:"), (terminal::position{23, 1}));
    // 4321 isn't in the typed line, so seeing it proves that the command ran.
    user.type("expr 4000 + 321\r");
    user.wait_for("4321");
    user.type("\r");
    user.wait_for("Type a name");
    user.type(f3 + "s");
    // Echo tells that the shell has the terminal; an exit typed sooner might not reach it.
    user.wait_until([&] { return user.echoes(); }, "the shell");
    user.type("exit\r");
    user.wait_until([&] { return !user.echoes() && user.find("abd text").row == 4; }, "the screen");
    user.expect("c\r", "3 abc");
}

TEST_F(old_screens, many_commands_stand_in_columns) {
    std::string commands;
    for (int number = 10; number < 30; ++number) commands += "job-" + std::to_string(number) + "|true|0\n";
    site.write_file("commands", commands);
    scene user(site, "field", {{"ZORCMND", "commands"}});
    user.type(f3);
    user.wait_for("Job-29");
    // A column holds 18 names: Job-28 stands beside Job-10, and so Job-29 beside Job-11.
    EXPECT_EQ(user.text(user.find("Job-29").row, 0, 19), "│ Job-11  Job-29  │");
}

TEST_F(old_screens, the_screen_is_printed_to_a_report_of_four_digits) {
    scene user(site, "box");
    user.wait_for("Delete?");
    user.type(f6);
    user.wait_for("SPOOLED: Screen Print - ");
    const std::string report = site.run("cat '#P'[0-9][0-9][0-9][0-9]");
    EXPECT_TRUE(report.starts_with(" TALVEN Screen Print\n0,80\n"));
    EXPECT_NE(report.find("Delete?"), report.npos);
}

TEST_F(old_screens, a_keystroke_log_is_replayed_without_its_pauses) {
    scene user(site, "field", {{"KEY_LOG", "keys"}});
    // \27 is ^W in octal. The keys of the pause mustn't reach the field, where the backspace then
    // takes off b and c follows a.
    user.type("ab\27");
    user.wait_for("Enter pause amount in seconds followed by another ^W");
    user.expect("0\27\bc\r", "2 ac");
    // Nothing is typed here: the log supplies the keys, so the constructor has to wait for round 1
    // instead of round 0, and that wait is the whole check.
    scene(site, "field", {{"KEY_REPLAY", "keys"}}, "#1 2 ac.");
}

TEST_F(old_screens, a_shell_line_has_the_terminal_and_tells_its_status) {
    scene user(site, "shell");
    user.type("x");
    user.wait_until([&] { return user.echoes(); }, "the shell");
    user.expect("four\r", "4");
    EXPECT_FALSE(user.echoes());
}

TEST_F(equipped_screens, the_mouse_chooses_options_rows_and_fields) {
    scene bar(site, "bar");
    // Clicks count from 0. The bar shows Find in columns 13 to 16, and Quit, at {23, 9} in the
    // demo, covers columns 8 to 11 of row 22.
    bar.expect(press(21, 14), "2");
    bar.expect(press(21, 2), "-20");  // the option above the user's level
    scene block(site, "block");
    block.expect(press(0, 0) + press(22, 11), "4");
    scene arrow(site, "arrow");
    arrow.expect(press(21, 18), "3");
    arrow.expect(mouse('d', 3, 3), "-19");
    scene list(site, "list");
    list.expect(press(5, 4) + "t", "2");
    scene form(site, "form");
    // The double click on Town does what F2 does there; the click after Correct goes straight to
    // Code.
    form.expect("Al\r" + mouse('c', 11, 34) + "\rc" + press(12, 33) + "9\r", "0 Al,Paris,9 2");
}

TEST_F(old_screens, a_report_in_a_window_waits_when_that_is_full) {
    scene user(site, "report");
    user.wait_for("PRESS <");
    EXPECT_EQ(user.find("two|-").row, 4);
    EXPECT_EQ(user.find("three is cu").row, 5);
    EXPECT_LT(user.find("is cut").row, 0);
    EXPECT_LT(user.find("four").row, 0);
    user.type("\r");
    user.wait_for("four");
    EXPECT_EQ(user.find("four").row, 3);
    EXPECT_LT(user.find("three").row, 0);
    user.expect("x", "3 12");
}

TEST_F(equipped_screens, a_notice_doesnt_cut_the_line_of_the_run_program_key) {
    scene user(site, "field");
    user.wait_for("Type a name");
    user.type("ab" + run_key + "orders  -");
    user.wait_until_gone("Type a name");
    kill(user.process(), SIGABRT);
    // The line goes on where the signal came. The two blanks part words and print as one, and the
    // semicolon must arrive as a plain letter, not end a command.
    user.type("x;y\r");
    user.wait_for("zorspl: orders -x;y.");
    user.type("\r");
    user.wait_for("Diary appointment warning");
    user.type(run_key + std::string(200, 'x') + "\r");
    user.wait_for("Command issued is too long");
    user.expect("c\r", "3 abc");
}

TEST_F(equipped_screens, the_print_manager_gives_the_screen_back) {
    scene user(site, "box");
    user.wait_for("Delete?");
    user.type("\33[15~");
    user.wait_for("zorprint: -s ");
    user.type("\r");
    user.wait_until([&] { return user.find("zorprint").row < 0 && user.find("Delete?").row == 11; },
                    "the box");
    user.expect("y", "0");
}
