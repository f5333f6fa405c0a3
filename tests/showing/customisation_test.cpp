// A site changes compiled screens with a plain or a scrambled file.
#include <algorithm>

#include "lib/scrambler.h"
#include "tests/showing/showing.h"

using namespace keys;

const std::string shop = R"(
    FIELD code PIC X(4)  town PIC X(8)  credit PIC 999  markup PIC 99
    MENU main
    DETAIL
        OPTION "Customers" @ 2,3  DO customer
        OPTION "Payroll" @ 3,3  MESSAGE "salaries"
        OPTION "Stock" @ 4,3  MESSAGE "stock"
    END-MENU
    SCREEN customer WINDOW @ 1,1 TO @ 23,80 ALLOW entry-once
    BEFORE
        DISPLAY "Client" @ 2,3
    DETAIL
        ACCEPT code @ 4,12 TITLE "Code"
        ACCEPT town @ 5,12 TITLE "Town"
        ACCEPT markup @ 6,12 TITLE "Markup" DEFAULT 7
        ACCEPT credit @ 7,12 TITLE "Credit"
        CONFIRM AUTO MESSAGE "Stored " code town markup credit END-CONFIRM
    END-SCREEN)";

// Blocks stand on lines of their own, which ';' begins here.
static std::string lines(std::string text) {
    std::replace(text.begin(), text.end(), ';', '\n');
    return text;
}

const std::string changes = lines(R"(# The branch in Ulm
menu main;{
    option;{; orig_text = Payroll; suppress = true;}
    option;{; orig_coordinates = 4,3; text = "Warehouse"; coordinates = 3,3;}
}
screen customer;{
    display;{; orig_text = Client; text = 'A customer''s card';}
    accept;{; name = town; coordinates = 4,30; title = City; size = 5;}
    accept;{; name = markup; suppress = true; nonsense;}
    message;{; orig_text = "Stored "; text = "Kept: ";}
    trigger;{; name = credit; trigger_point = after_accept; type = unix_with_status
        run = check-credit town "$town" credit;}
})");

static void walk_through_changed_shop(const screen_program& program, terminal& user,
                                      const std::string& report) {
    program.write_file("check", "#!/bin/sh\necho \"$#:$1:$2:$3\" >> checked\n[ $3 -le 500 ]\n");
    program.run("install check \"$TALVEN/lbin/check-credit\"");
    acknowledge(user, report);
    expect_rows(user, 2, {"  Customers", "  Warehouse", ""});
    user.type(enter);
    expect_rows(user, 2, {"  A customer's card", "", "      Code              City", "", "", "    Credit"});
    user.type("c1\r`id` *\r900\r");
    user.wait_until([&] { return std::filesystem::exists(program.directory / "checked"); }, "the trigger");
    user.wait_until([&] { return !user.echoes(); }, "the screen");
    press(user, "400\r", "Kept: c1  `id` *   7400");
    EXPECT_EQ(program.run("cat checked"), "3:`id` *:$town:900\n3:`id` *:$town:400\n");
}

static void write_scrambled(const screen_program& program, const std::string& name, const std::string& text) {
    const std::string key = program.run("head -1 \"$TALVEN/lib/zorvmt.key\" | tr -d '\\n'");
    program.write_file(name, txt_encrypt(name + key, text));
}

static terminal start_customised(const screen_program& program, const std::string& entries) {
    program.write_file("main.pcs", lines("procedure main;{;" + entries + ";}"));
    return program.start("main", {.environment = {{"ZORPCSPATH", "/nowhere:."}}});
}

TEST(customisation, a_plain_file_changes_screens_and_its_first_bad_line_is_reported) {
    const screen_program program(shop);
    program.write_file("main.pcs", changes);
    terminal user = program.start("main", {.environment = {{"ZORPCSPATH", "."}}});
    walk_through_changed_shop(program, user, "(line 28) Invalid/unknown Screen Cust entry: size = 5");
}

TEST(customisation, a_scrambled_file_does_the_same_also_for_a_copy_of_the_program) {
    const screen_program program(shop);
    program.run("cp main.op6 copy.op6");
    write_scrambled(program, "vmt.index", "other.vmt\nMAIN.vmt,r2\n# vmt.index\n");
    write_scrambled(program, "main.vmt", changes + "\n# file:main.vmt,r2\n");
    terminal user = program.start("copy", {.environment = {{"ZORVMTDIR", program.directory}}});
    walk_through_changed_shop(program, user, "Invalid/unknown Screen Cust entry: size = 5");
}

TEST(customisation, scrambled_files_that_are_listed_must_be_there_and_be_the_right_ones) {
    const screen_program program("PROCEDURE main MESSAGE \"ran\" END-PROCEDURE");
    const auto expect_run = [&](const std::string& text) {
        const std::string output = program.run("ZORVMTDIR=$PWD zorspl -b 0 main; true");
        EXPECT_NE(output.find(text), output.npos) << output;
        EXPECT_EQ(output.find("ran ") != output.npos || output.find("ran\n") != output.npos, text == "ran")
            << output;
    };
    expect_run("VMT: Required VMT index file missing");
    write_scrambled(program, "vmt.index", "other.vmt\n# vmt.index\n");
    expect_run("ran");
    write_scrambled(program, "vmt.index", "main.vmt,r2\n# vmt.index\n");
    expect_run("VMT: Required file not present (main.vmt)");
    write_scrambled(program, "main.vmt", "# main.vmt,r1\n");
    expect_run("VMT: invalid VMT file");
    program.run("rm \"$TALVEN/lib/zorvmt.key\"");
    expect_run("VMT: can't open");
}

TEST(customisation, adds_fields_and_boxes_and_finds_items_by_tag_before_their_name) {
    screen_program program(R"(
        OBJECT cust TYPE INDEXED FILE "cust" RECORD code PIC X(4) END-RECORD KEY code UNIQUE
        FIELD sums PIC 999 OCCURS 3  i PIC 9  k PIC X
        SCREEN main ALLOW entry-once
        BEFORE
            SET code = "c7"  SET sums[2] = 42  SET i = 2
            BOX @ 12,1 TO @ 14,5
        DETAIL
            ACCEPT k @ 20,1 VALIDATIONS SET code = "c7" REFRESH DATA END-VALIDATIONS
            DISPLAY sums[2] @ 1,1 TAG 5
            DISPLAY sums[2] @ 2,1
            DISPLAY sums[i] @ 3,1
            ACCEPT k @ 21,1
            CONFIRM END-CONFIRM
        END-SCREEN)");
    program.compile(
        "double",
        "PROCEDURE main PARAMETERS n PIC 999 RETURNING twice PIC 999 SET twice = 2 * n END-PROCEDURE");
    terminal user = start_customised(program, R"(
        display;{; name = sums[2]; picture = 9999;}
        display;{; tag = 5; picture = ZZ9.99;}
        display;{; add = true; name = cust.code; coordinates = 4,1;}
        display;{; add = true; name = sums [ 2 ]; coordinates = 4,6;}
        display;{; add = true; name = sums[4]; coordinates = 4,10;}
        display;{; add = true; text = Note; attributes = prompt, bold; coordinates = 5,1;}
        display;{; add = true; coordinates = 6,1; picture = z9.9;}
        trigger;{; trigger_point = display; type = talven; orig_coordinates = 6,1; run = double sums[2];}
        box;{; add = true; orig_coordinates = 8,1; coordinates = 10,3;}
        box;{; orig_coordinates = 12,1; suppress = true;})");
    user.wait_for("k - ");
    user.type("x\r");
    expect_rows(user, 1,
                {" 42.00", "0042", " 42", "c7    42", "Note", "84.0", "", "┌─┐", "│ │", "└─┘", "", ""});
    EXPECT_TRUE(user.at(4, 0).bold);
}

TEST(customisation, a_program_as_trigger_supplies_a_default_and_leaves_no_file) {
    screen_program program(
        R"(FIELD code PIC X(5) PROCEDURE main ACCEPT code @ 2,2 MESSAGE "<" code ">" END-PROCEDURE)");
    program.compile(
        "next",
        R"(PROCEDURE main PARAMETERS a PIC X RETURNING b PIC X(7) SET b = concat(a, "BCDEFG") END-PROCEDURE)");
    terminal user = start_customised(
        program, "trigger;{; name = code; trigger_point = before_accept; type = talven; run = next 'A';}");
    user.wait_for("ABCDE");
    EXPECT_EQ(program.run("find \"$TMPDIR\" -type f"), "");
    press(user, enter, "<ABCDE>");
}

TEST(customisation, what_a_trigger_comes_to) {
    const screen_program program(R"(
        FIELD code PIC X(5)
        PROCEDURE main
            ACCEPT code @ 2,2
            MESSAGE "<" code ">"
        END-PROCEDURE)");
    program.write_file("judge", "#!/bin/sh\n: > judged\n[ \"$2\" = bad ] && eval \"$1\"\nexit 0\n");
    program.run("install judge \"$TALVEN/lbin\"");
    const struct {
        std::string type, run, message;
        bool refuses;
    } cases[] = {{"command_with_status", "judge 'exit 2' code", "", true},
                 {"command_with_status", "judge 'kill -9 $$' code", "", true},
                 {"command", "judge 'exit 2' code", "", false},
                 {"command_with_status", "judge nobody", "Unknown override field: nobody", false},
                 {"command_with_status", "missing", "Can't execute 'missing'", false},
                 {"windows_with_status", "letter.DOC", "Unable to process trigger", false}};
    for (const auto& [type, run, message, refuses] : cases) {
        SCOPED_TRACE(type + " " + run);
        program.run("rm -f judged");
        terminal user =
            start_customised(program, "trigger;{; name = code; trigger_point = after_accept; type = " + type +
                                          "; run = " + run + ";}");
        user.wait_for("code - ");
        user.type("bad\r");
        if (!message.empty()) acknowledge(user, message);
        if (refuses) {
            user.wait_until([&] { return std::filesystem::exists(program.directory / "judged"); },
                            "the trigger");
            user.wait_until([&] { return !user.echoes(); }, "the screen");
            user.type("good\r");
        }
        user.wait_for(refuses ? "<good >" : "<bad  >");
    }
}
