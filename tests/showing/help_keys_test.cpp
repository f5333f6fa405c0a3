// The keys for help, information, commands and quick links. After each the screen is as it was.
#include "tests/showing/showing.h"

using namespace keys;

const std::string items =
    R"(OBJECT items TYPE INDEXED FILE "stock/items" RECORD shop PIC X(5) LOWER-CASE item PIC 999 END-RECORD
                             KEY shop item UNIQUE )";

const std::string form = R"(
    VERSION-NUMBER 2.4
    FIELD at-row PIC 99  loose PIC X
    PROCEDURE main
        FOR at-row = 4 TO 22  DISPLAY "The quick brown fox jumps over the lazy dog, and over the rest of this line." @ at-row,1  END-FOR
        ACCEPT shop @ 2,10 HELP "Which shop?"
        ACCEPT loose @ 3,10 HELP "Anything"
        MESSAGE "<" shop ">"
    END-PROCEDURE)";

static std::string above_message_line(const terminal& user) {
    std::string rows;
    for (int row = 0; row < 23; ++row) rows += user.line(row) + "\n";
    return rows;
}

namespace {

// A user in the middle of the first field.
struct clerk {
    terminal user;
    std::string before;

    explicit clerk(const screen_program& program, terminal_options options = {})
        : user(program.start("main", std::move(options))) {
        user.wait_for("Which shop?");
        user.type("no");
        expect_rows(user, 2, {"         no"});
        before = above_message_line(user);
    }
    void expect_whole_screen() {
        user.wait_until([&] { return above_message_line(user) == before && !user.echoes(); },
                        "the screen as it was");
    }
    void finish_entry() { press(user, "rth\rx\r", "<north>"); }
};

}  // namespace

static void register_user(const screen_program& program, int level, int rights) {
    program.run("echo \"$(id -un):" + std::to_string(level) + ":E:::::::" + std::to_string(rights) +
                "\" > \"$TALVEN/lib/zoruser\"");
}

TEST(help_keys, help_shows_the_help_line_and_the_documentation_in_turn) {
    screen_program program;
    program.compile("define", items + "PROCEDURE main GET items END-PROCEDURE");
    program.run("zordict create site && zordict load site define.op6");
    program.compile("document", R"(
        OBJECT texts TYPE INDEXED FILE "siteD4" RECORD kind PIC 9 id PIC 9999 no-of-line PIC 9999
            txt TYPE STRING PIC X(80) END-RECORD KEY kind id no-of-line UNIQUE
        PROCEDURE main
            SET kind = 2  SET id = 1
            FOR no-of-line = 1 TO 22  SET txt = concat("Shops, line ", str(no-of-line), ".")  INSERT texts  END-FOR
        END-PROCEDURE)");
    ASSERT_EQ(program.run_batch("document"), "");
    program.compile("main", form, "-g site");
    // The dictionary isn't where it was when the program was compiled.
    program.run("mkdir moved && mv site* moved");
    clerk at_work(program, {.environment = {{"ZORDICT", program.directory / "moved/site"}}});
    terminal& user = at_work.user;
    for (int round = 0; round < 2; ++round) {
        press(user, help, "Shops, line 11.");
        EXPECT_EQ(user.find("Shops, line 12.").row, -1);
        if (round == 0) press(user, enter, "Shops, line 22.");
        user.type(round == 0 ? enter : cancel);
        at_work.expect_whole_screen();
        press(user, help, "Which shop?");
    }
    press(user, "RTH\r", "Anything");
    press(user, help + "x\r", "<north>");  // in lower case, as the dictionary has the field

    clerk without_dictionary(program);
    without_dictionary.user.type(help);
    acknowledge(without_dictionary.user, "Sorry, can't open dictionary documentation file");
    without_dictionary.user.wait_for("Which shop?");
    without_dictionary.finish_entry();
}

TEST(help_keys, help_says_when_there_is_none) {
    const screen_program program(
        "FIELD k PIC X PROCEDURE main DISPLAY \"ready\" @ 1,1 ACCEPT k @ 2,1 HELP \" \" END-PROCEDURE");
    terminal user = program.start();
    user.wait_for("ready");
    press(user, help, "Sorry, no help found on this topic");
}

TEST(help_keys, information_tells_where_the_user_is) {
    const screen_program program(items + form);
    program.write_file("main.pcs", "procedure main\n{\n}\n");
    for (const auto& [level, columns] : {std::pair{5, 80}, {9, 80}, {9, 60}}) {
        register_user(program, level, 0);
        clerk at_work(program, {.cols = columns, .environment = {{"ZORPCSPATH", "."}}});
        terminal& user = at_work.user;
        press(user, info, level == 9 ? "Enter debugger (or debugger command) [Y/N]?" : "OK");
        for (const char* text : {"TTY     : /dev/pts/", "main.op6", "SCREEN  : main", "(Customised Screen!)",
                                 "FIELD   : shop", "VERSION : 2.4 - ", "main.pcs", "TIME    : "})
            EXPECT_NE(user.find(text).row, -1) << text << "\n" << user.screen();
        user.type(enter);
        at_work.expect_whole_screen();
        at_work.finish_entry();
    }
}

TEST(help_keys, a_command_of_the_debugger_is_taken_from_the_information_window) {
    const screen_program program(items + form);
    register_user(program, 9, 0);
    clerk at_work(program);
    terminal& user = at_work.user;
    press(user, info, "Enter debugger");
    press(user, ";e\r", "escape = false");
    user.type(";g\r");
    at_work.expect_whole_screen();
    at_work.finish_entry();
}

TEST(help_keys, an_entry_on_the_message_line_outlives_help_and_messages) {
    const screen_program program(R"(FIELD k PIC X(5)
        PROCEDURE main
            DISPLAY "ready" @ 1,1  ACCEPT k @ 25,40 HELP "Which shop?"  MESSAGE "<" k ">"
        END-PROCEDURE)");
    terminal user = program.start();
    user.wait_for("Which shop?");
    press(user, "no" + help + help + info, "Program/Session Information");
    press(user, "\rrth\r", "<north>");
}

TEST(help_keys, commands_are_those_of_the_users_level) {
    const screen_program program(items + form);
    program.run("mkdir stock");
    program.write_file("commands", R"(&Where~pwd | sed 's,.*/,in ,'~5~stock~W~Tells the directory
&Touch|: > touched|0
&Lost|: > lost|0|nowhere
Payroll|: > paid|7
)");
    const terminal_options options{.environment = {{"ZORCMND", program.directory / "commands"}}};
    register_user(program, 5, 0);
    clerk at_work(program, options);
    terminal& user = at_work.user;
    press(user, command, "Tells the directory");
    for (const char* hidden : {"Payroll", "Shell", "Command"}) EXPECT_EQ(user.find(hidden).row, -1) << hidden;
    press(user, enter, "in stock");
    user.type(enter);
    at_work.expect_whole_screen();
    press(user, command, "Touch");
    user.type("t");
    user.wait_until([&] { return std::filesystem::exists(program.directory / "touched"); }, "the command");
    at_work.expect_whole_screen();
    press(user, command, "Lost");
    user.type("l");
    acknowledge(user, "Can't change directory to 'nowhere'");
    at_work.expect_whole_screen();
    at_work.finish_entry();

    program.write_file("commands", "Payroll|: > paid|7\n");
    clerk without_commands(program, options);
    without_commands.user.type(command);
    acknowledge(without_commands.user, "No commands for your security level");
}

TEST(help_keys, commands_are_chosen_by_their_first_letters_and_typed_by_those_who_may) {
    const screen_program program(items + form);
    program.write_file("commands", "Report|: > report\nRe&store|: > restore\nPayroll|: > paid|7\n");
    register_user(program, 5, 1);
    program.run(
        "printf Y | dd of=\"$TALVEN/lib/zorctrl\" bs=1 seek=133 conv=notrunc;"
        "printf M | dd of=\"$TALVEN/lib/zorctrl\" bs=1 seek=232 conv=notrunc");
    const char* const name = "παραγγελίες-πελατών-Θεσσαλονίκης";
    clerk at_work(program, {.environment = {{"ZORCMND", program.directory / "commands"}}});
    terminal& user = at_work.user;
    const auto expect_made = [&](const char* file) {
        user.wait_until([&] { return std::filesystem::exists(program.directory / file); }, file);
        at_work.expect_whole_screen();
    };
    press(user, command, "Hot key:");
    user.type("p\177REs");
    expect_made("restore");
    press(user, command, "Hot key:");
    press(user, help, "Shell");
    press(user, "c", "Command:");
    press(user, std::string(" : > ") + name + "\r", "Press RETURN to continue");
    user.type(enter);
    expect_made(name);
    at_work.finish_entry();
    EXPECT_EQ(program.run("ls report paid 2> /dev/null; true"), "");
}

TEST(help_keys, del_and_control_h_both_erase_on_old_terminals) {
    const screen_program program(items + form);
    for (const char* term : {"vt100", "vt220"}) {
        terminal user = program.start("main", {.term = term});
        user.wait_for("Which shop?");
        press(user, "nx\177oy\brth\rx\r", "<north>");
    }
}

TEST(help_keys, quick_links_follow_the_current_record) {
    screen_program program(items + R"(
        PROCEDURE main
            OPEN items CREATE
            SET shop = "AB"  SET item = 11  INSERT items  SET item = 12  INSERT items
            DO browse
        END-PROCEDURE
        SCREEN browse PRIMARY items ALLOW search
        DETAIL
            ACCEPT shop @ 2,2  ACCEPT item @ 2,10
        END-SCREEN)");
    // It notes how it was called; for maintenance it enters a link for the record, then one for all.
    program.compile("quicklinks", R"(
        OBJECT links TYPE INDEXED FILE "$TALVEN/sysinfo/QLINKS0"
            RECORD area-name PIC X(30) object-name PIC X(30) key-text PIC X(50) seq PIC 9999 filler PIC X(368) END-RECORD
            KEY area-name object-name key-text seq UNIQUE
        FIELD a PIC X(30)  b PIC X(30)  c PIC X(50)  d PIC X(50)
        PROCEDURE main
            SET a = get-param(1)  SET b = get-param(2)  SET c = get-param(3)  SET d = get-param(4)
            IF a = "-maint"
                OPEN links ON ERROR OPEN links CREATE END-ON
                SET area-name = b  SET object-name = c  SET key-text = d
                INSERT links ON ERROR SET key-text = "/////IMPLIED" INSERT links END-ON
            END-IF
            MESSAGE "called with " a PIC X(6) "|" b PIC X(5) "|" c PIC X(5) "|" d PIC X(6)
        END-PROCEDURE)");
    program.run("mkdir stock");
    terminal user = start_with_journal(program);
    const auto expect_after = [&](const std::string& typed, const std::string& call,
                                  const std::string& state) {
        program.run(": > journal");
        user.type(typed);
        if (!call.empty()) acknowledge(user, "called with " + call);
        user.wait_until([&] { return program.run("tail -1 journal") == state + "\n"; }, state);
    };
    user.wait_until([&] { return std::filesystem::exists(program.directory / "journal"); }, "the mode bar");
    expect_after("Q", "", "none");
    expect_after("M", "-maint|stock|items|AB/12", "links");
    expect_after(up, "", "none");
    expect_after(down, "", "links");
    expect_after("Q", "stock |items|AB/12", "links");
    expect_after("M", "-maint|stock|items|AB/12", "links");
    expect_after(up, "", "links");
    expect_after("Q", "stock |items|AB/11", "links");
}
