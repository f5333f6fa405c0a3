// The report painter as a whole: its start, the section menu, the dialogs and the editor.
#include <signal.h>
#include <sys/resource.h>

#include <utility>

#include "tests/painters/painter_fixture.h"
#include "tests/support/screen_changes.h"
#include "tests/support/scripted_client.h"

using namespace keys;

namespace {

struct report_painting : painter_test {
    // Words on the screen of the section menu. The tests wait for them to know that the painter is
    // back there.
    inline static const std::string menu = "Multi-Paint";

    terminal open(const std::string& name, const std::string& text) {
        book.write_file(name, text);
        return start_report_painter(name);
    }

    // Both from 1, as the mode line shows them.
    static void move_to(terminal& user, int row, int column) {
        // The blank at the end tells places apart that begin alike: without it "1-1" would also
        // match "1-12".
        const std::string place = std::to_string(row) + '-' + std::to_string(column) + ' ';
        // For row 2 and column 3 this types "HjFBllq". Both counts start from 1, so a row or
        // column of 0 would ask for a string of length -1 and throw.
        user.type("H" + std::string(row - 1, 'j') + "FB" + std::string(column - 1, 'l') + "q");
        user.wait_until([&] { return user.text(22, 57, 8).starts_with(place); }, place);
    }

    // Waits for the prompt before typing the text, so that its letters are not taken as commands,
    // and then until the prompt is gone.
    static void type_text(terminal& user, const std::string& command, const std::string& text) {
        press(user, command, "Insert text");
        leave(user, text + enter, "Insert text");
    }

    // In the dialog of an item.
    static void answer(terminal& user, const std::string& expression, const std::string& picture,
                       const std::string& attributes) {
        // The three questions come in this order: expression, picture, attributes. An empty answer
        // keeps what the field holds. The wait at the end is for "EXPRESSION" to go, as the titles
        // of both adding and modifying contain it.
        press(user, expression + enter, "Actual picture is");
        press(user, picture + enter, "(B)old");
        leave(user, attributes + enter, "EXPRESSION");
    }

    // The typed keys may answer several fields, as long as the last one brings the message. What
    // stood below the message is there again afterwards, so a test can go on in the same dialog.
    static void acknowledge(terminal& user, const std::string& typed, const std::string& message) {
        press(user, typed, message);
        leave(user, enter, message);
    }

    // Each line stands below the one before, in the columns that it had on the canvas.
    static void expect_printed(terminal& user, const std::vector<std::string>& lines) {
        // The last line is awaited first: once it is there, the ones above it have been printed
        // and can be compared without further waits.
        user.wait_for(lines.back());
        const terminal::position top = user.find(lines.front());
        // A fatal assertion ends only this helper. The test that called it goes on.
        ASSERT_GE(top.row, 0) << user.screen();
        for (int at = 0; at < std::ssize(lines); ++at)
            EXPECT_EQ(user.line(top.row + at).substr(0, 78), lines[at]) << user.screen();
    }
};

}  // namespace

// Each file has one fault, and its name in the table goes with the message that it must bring.
// missing.enq is never written, which is its fault.
TEST_F(report_painting, what_it_cannot_paint_is_refused_with_a_message) {
    book.write_file("list.enq", "select part-no from parts format is lst\n");
    book.write_file("upper.ENQ", "");
    book.write_file("empty.spl", "field a pic 9\n");
    std::string lines = "procedure main\n";
    // With the line of the procedure this makes 500 lines.
    for (int line = 2; line <= 500; ++line) lines += "// one more\n";
    book.write_file("tall.spl", lines);
    // The second line has 299 letters: the two slashes and 297 dashes.
    book.write_file("wide.spl", "procedure main\n//" + std::string(297, '-') + "\nend_procedure\n");
    const struct {
        const char *name, *message;
        int status;
    } cases[] = {
        {"missing.enq", "Read/Write permission denied on file", 255},
        {"upper.ENQ", "Usage: zorr_pnt file[.enq] [.spl]", 255},
        {"list.enq", "Format is not RPT", 255},
        {"empty.spl", "No sections/screens found in file", 0},
        {"tall.spl", "Report has too many lines", 0},
        {"wide.spl", "Line is too long", 0},
    };
    // Enter takes the message away and the painter ends. The status is 255 where the file itself
    // is refused, and 0 where its contents give nothing that can be painted.
    for (const auto& [name, message, status] : cases) {
        terminal user = start_report_painter(name);
        user.wait_for(message);
        user.type(enter);
        EXPECT_EQ(user.wait_for_end(), status) << name;
    }
    // Else its user would learn at the end that his work can't be saved.
    book.run("chmod a-w list.enq");
    // Root may write to a file whatever its mode says. Without dac_override in the bounding set
    // the started program lacks that right, so the chmod above counts for it as well.
    terminal reader = start_tool("/usr/bin/setpriv", {"--bounding-set", "-dac_override",
                                                      book.installation / "bin/zorr_pnt", "list.enq"});
    reader.wait_for("Read/Write permission denied on file");
    // The format of this file would be refused too, so the message shows that the dictionary is
    // asked for before that.
    terminal user = start_report_painter("list.enq", {.environment = {{"ZORDICT", ""}}});
    user.wait_for("ZORDICT environment not set");
}

TEST_F(report_painting, a_report_from_the_builder_prints_what_was_painted) {
    load_order_book();
    // The editor is a shell command that adds a line to the file it is given, which leaves a trace
    // of what it was called for.
    use_editor("echo '// checked' >> \"$1\"");
    // The condition keeps the print short: of the customers only 1001 and 1002 are expected below.
    book.write_file("test.enq",
                    "select cust-no town from customers where cust-no < 1003 order by cust-no\n"
                    "format is lst report width 60\n");
    terminal user = start_tool("zorenq", {"test.enq"});
    user.wait_for("Comment ");
    press(user, "rl", "Are you sure you want to convert");
    user.type("y");
    // The conversion is awaited in the file, since the screen doesn't tell when the new format has
    // been written.
    user.wait_until([&] { return file("test.enq").find("\nformat is rpt") != std::string::npos; },
                    "the report");
    press(user, enter, "Format: RPT");
    press(user, "r", "SECTIONS IN FILE - test");

    press(user, "a", "Add Command Group");
    press(user, down + enter, "Select Field");
    press(user, enter, "*cust-no");
    // Cancel ends the choice of fields here but keeps what was chosen: the group "after cust-no"
    // is in the menu later.
    leave(user, cancel, "Select Field");
    press(user, down + enter, "Select Field");
    // Choosing the same field again is refused, and the group made before stays.
    acknowledge(user, enter + cancel, "Command Group already exists");
    press(user, cancel, "after cust-no");

    press(user, "o", "Non-command Group commands");
    // A wrong value keeps the dialog open, so the right ones can be typed after it. After 70 and
    // 50 the length 40 is refused, and 66 is then accepted.
    acknowledge(user, "-5" + enter, "Invalid width value");
    acknowledge(user, "70" + enter + "50" + enter + "40" + enter, "Invalid length value");
    leave(user, "66" + finish, "Non-command Group commands");

    press(user, down + down + "d", "* detail");
    // The canvas shows a value as underscores, one for each of its columns: four for cust-no from
    // column 15 and ten for town from column 35.
    const std::string values = "              ____                __________";
    press(user, down + enter, values);  // behind the empty group
    press(user, "i", "Insert text");
    press(user, "Twice" + enter, "Enter line number");
    leave(user, "1" + enter, "Enter line number");
    move_to(user, 1, 12);
    press(user, "e", "EXPRESSION ADDITION");
    press(user, "cust-no" + enter, "Actual picture is");
    // Given up at the picture, the dialog must leave no item behind. The same value is then added
    // again, this time to the end.
    leave(user, cancel, "EXPRESSION");
    press(user, "e", "EXPRESSION ADDITION");
    answer(user, "cust-no * 2", "zz,zz9", "b");
    user.type("2o");
    move_to(user, 3, 1);
    // Seventeen signs are as wide as the row with "Twice": eleven columns up to the value and six
    // for the picture zz,zz9.
    type_text(user, "17r", "=");
    move_to(user, 2, 1);
    press(user, "RZZ", menu);

    press(user, up + "m", "Repeating factor:");
    press(user, "2" + enter, "Twice      ______");
    EXPECT_EQ(user.line(0), values);
    EXPECT_EQ(user.line(2), std::string(17, '='));
    press(user, cancel, menu);

    press(user, "e", "report header");
    // The line added by the editor must stand right before the next group, which shows that it was
    // put back at the end of its own section and not at the end of the file.
    user.wait_until([&] { return file("test.enq").find("// checked\nafter") != std::string::npos; },
                    "the edit");
    press(user, "d", "* report header");
    user.type("c");  // says nothing when all is well, and the menu comes back without its marks
    user.wait_for("   report header");
    press(user, "x", "View or Spool?");
    user.type("v");
    // 1001 * 2 prints as " 2,002" under zz,zz9. The value begins in column 12, so seven blanks
    // follow "Twice". For 1002 it is 2,004.
    expect_printed(user, {"              1001                Leeds", "Twice       2,002", "=================",
                          "              1002                Hull", "Twice       2,004"});
}

TEST_F(report_painting, a_report_in_a_program_prints_what_was_painted) {
    // This text is compared again after the painting: nothing ahead of the painted procedure may
    // change. The report prints takings[2], which is set to 42.
    const std::string head =
        "field takings pic 999 occurs 2\nprocedure main\n  set takings[2] = 42\n"
        "  report \"Sums\" to-screen no-xml\n  do figures\n  report finished\nend_procedure\n";
    terminal user =
        open("test.spl", head + "procedure figures\n  print \"Sums\" // the title\nend_procedure");
    user.wait_for(menu);
    press(user, down + enter, "Sums");
    move_to(user, 2, 3);
    press(user, "f", "OBJECTS IN DICTIONARY");
    // The fields of the program are listed with an entry for each element, so takings[2] can be
    // picked without typing its subscript.
    press(user, "c", "takings[2]");
    press(user, down + enter, "Expression: takings[2]");
    // The expression picked in the browser is kept by the empty answer, and only the picture is
    // typed.
    answer(user, "", "z9.9", "");
    move_to(user, 2, 9);
    type_text(user, "i", "each");
    // The value fills columns 3 to 6, four for z9.9, and the text begins in column 9.
    EXPECT_EQ(user.line(1), "  ____  each");
    press(user, "ZZ", menu);
    // The old print statement must keep its remark and its place, so the new items have to come
    // after it.
    EXPECT_TRUE(file("test.spl").starts_with(head + "procedure figures\n  print \"Sums\" // the title\n"));

    // Compiled while the painter stands in its menu, so that x finds a program with the new items.
    book.run("zorcmp -n test");
    user.type("x");
    expect_printed(user, {"Sums", "  42.0  each"});
}

TEST_F(report_painting, the_dialog_of_an_item_rewrites_only_what_was_changed) {
    // Longer than the field of the dialog. An edit of the picture must still leave it whole in the
    // source.
    const std::string long_sum = "part-price + part-price + part-price + part-price + part-price + 1";
    // Builds the source with the parts that may change left open. Keywords, remark and spacing are
    // the same in what is opened and what is expected, so any other change shows.
    const auto source = [&](const std::string& first, const std::string& second) {
        return "PROCEDURE main\n  PRINT " + first + "\n  PRINT " + long_sum + second + "\nEND-PROCEDURE\n";
    };
    terminal user = open("test.spl", source("PART-PRICE /* net */ PIC Z9 COL 1 BOLD", " PIC ZZ9"));
    user.wait_for(canvas);
    press(user, "e", "Expression: PART-PRICE");
    acknowledge(user, "'text'" + enter, "Must be an expression");
    // The prompt gives the picture 9(4)V9(2), although the statement has PIC Z9 of its own.
    press(user, enter, "Actual picture is: 9(4)V9(2)");
    acknowledge(user, "9q9" + enter, "Invalid picture string");
    // A blank, unlike an empty answer, takes the picture away: PIC Z9 is gone from the saved
    // statement, while the remark, COL 1 and BOLD stay.
    press(user, " " + enter, "(B)old");
    acknowledge(user, "x" + enter, "Invalid display attribute specified");
    leave(user, enter, "EXPRESSION");

    press(user, "e", "EXPRESSION MODIFY");
    // This is a warning about an expression with errors. After it the dialog is cancelled, so
    // nothing of "part-no 5" may reach the source.
    acknowledge(user, "part-no 5" + enter, "Warning: Errors found in expression");
    leave(user, cancel, "EXPRESSION");

    move_to(user, 2, 1);
    press(user, "e", "Actual picture is");  // the expression is too long for its field
    // Finish right after the picture leaves the dialog without passing the attributes. Only ZZ9
    // becomes zzz9.
    leave(user, "zzz9" + finish, "EXPRESSION");
    EXPECT_EQ(save(user), source("PART-PRICE /* net */ COL 1 BOLD", " PIC zzz9"));
}

TEST_F(report_painting, a_text_is_as_long_as_its_columns) {
    need_dictionary();
    // Writes the letter M over the byte at offset 232. With bs=1 the seek counts bytes, and
    // notrunc keeps the rest of the file. It is done before the painter starts.
    book.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    const auto source = [](const std::string& text) {
        return "PROCEDURE main\n  PRINT \"" + text + "\" \"|\" COL 50\nEND-PROCEDURE\n";
    };
    // The text has 39 letters but 74 bytes in UTF-8. Counted in bytes it would run over the "|" in
    // column 50; counted in columns there is room.
    terminal user = open("test.spl", source("Συμβόλαιο πώλησης ακινήτου στον Πειραιά"));
    user.wait_for(canvas);
    // Text typed on an item that is a text replaces it. The new one is shorter, and "|" must stay
    // in column 50.
    type_text(user, "i", "Συμβόλαιο ακινήτου");
    EXPECT_EQ(save(user), source("Συμβόλαιο ακινήτου"));
}

TEST_F(report_painting, a_value_follows_a_text_s_last_letter) {
    need_dictionary();
    book.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    terminal user =
        open("test.spl", "FIELD n PIC 99\nPROCEDURE main\n  PRINT \"Сумма\" n \"|\"\nEND-PROCEDURE\n");
    user.wait_for(canvas);
    // The five letters of the text take ten bytes. The value must stand one blank after the fifth
    // column, not after the tenth.
    user.wait_for("Сумма __ |");
}

TEST_F(report_painting, a_wide_letter_needs_two_columns) {
    need_dictionary();
    book.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    const std::string source = "FIELD n PIC 99\nPROCEDURE main\n  PRINT n COL 4\nEND-PROCEDURE\n";
    terminal user = open("test.spl", source);
    user.wait_for(canvas);
    // The value begins in column 4, so one column is free here. The letter needs two and must be
    // refused, with the source left as it was.
    move_to(user, 1, 3);
    press(user, "i", "Insert text");
    acknowledge(user, "茶" + enter, "No room");
    EXPECT_EQ(save(user), source);
}

TEST_F(report_painting, the_browser_leads_through_its_lists_and_back) {
    need_dictionary();
    // A second dictionary with a single object, named to the painter by ZORUSRDICT, so that the
    // browser has somewhere to go from "firm".
    define("FIELD bin pic 99 OBJECT shelves TYPE ISAM FILE \"s\" RECORD bin END-RECORD KEY bin", "mine");
    environment["ZORUSRDICT"] = "mine";
    terminal user = open("test.spl", "procedure main\n\tprint 'Part'\nend_procedure\n");
    user.wait_for(canvas);
    move_to(user, 1, 10);
    press(user, "f", "OBJECTS IN DICTIONARY - firm");
    press(user, "n", "shelves");
    press(user, page_up, "parts");
    press(user, enter, "part-sales[3]");
    // Two steps down from the first field lead to part-price, and the box below must show the
    // picture of that field.
    expect_looks(user, {{help + down + down, R"(
0| FIELDS IN OBJECT -  parts  {r1-16}
2|  part-no
3|  part-name
4|  part-price  {r2-37} ^38
5|  part-sales[1]
6|  part-sales[2]
7|  part-sales[3]
14|┌──────────────────────────────────────────────────────────────────────────────┐
15|│ Description :                                                                │
16|│ Picture : 9(4)V9(2)                                    Type :Numeric         │
17|│                                                                              │
18|│ Select Find Other-field Fields-in-Code                                       │
19-21|│                                                                              │
22|└──────────────────────────────────────────────────────────────────────────────┘)"}});
    press(user, help, "Other");

    press(user, "o", "Other field");
    // A sum is an expression and not the name of a field, so it is refused here.
    acknowledge(user, "a+b" + enter, "Invalid field name");
    press(user, "zebra" + enter, "search for similar names");
    user.type(up);  // back to the name
    // The question must be gone before enter is pressed, or the next wait would be met at once by
    // the old one still on the screen.
    user.wait_until_gone("search for similar names");
    press(user, enter, "search for similar names");
    acknowledge(user, "y" + enter, "No matching names found");
    user.wait_for("FIELDS IN OBJECT");
    press(user, "o", "Other field");
    press(user, "partial" + enter + "y" + enter, "FIELDS FROM - partial");
    press(user, "o", "Other field");
    press(user, "part-sales" + enter, "Subscript (none)");
    // The list above shows three elements, so 0 and 4 lie just outside the range on either side,
    // and 2 is accepted.
    acknowledge(user, "0" + enter, "Invalid subscript");
    acknowledge(user, "4" + enter, "Invalid subscript");
    press(user, "2" + enter, "Expression: part-sales[2]");
    leave(user, finish, "EXPRESSION");

    move_to(user, 1, 30);
    // The browser opens with the fields of an object this time, not with the list of objects, and
    // a single cancel leads back to the canvas.
    press(user, "f", "FIELDS IN OBJECT");
    press(user, cancel, canvas);
    // The field stands in column 10, where the cursor was when the browser was opened.
    EXPECT_EQ(save(user), "procedure main\n\tprint 'Part'\n\t\tpart-sales[2] in col 10\nend_procedure\n");
}

// "Old" stands in three lines, two in the header and one in the detail. How many have turned into
// "New" tells which part the editor was given.
const std::string two_groups =
    "select part-no from parts\nformat is rpt\nheader\n\tprint 'Old'\n\tprint 'Old too'\ndetail\n\tprint "
    "'Old'\n";

TEST_F(report_painting, the_editor_gets_a_statement_a_section_or_the_file) {
    // Without EDIT it is the one that the machine has for the user.
    for (const char* variable : {"EDIT", "VISUAL"}) {
        // The editor first copies what it gets to "seen", with "--" after it, and only then
        // changes it. So "seen" holds the texts as they were handed out, in their order.
        use_editor("cat \"$1\" >> seen; echo -- >> seen; sed -i s/Old/New/ \"$1\"");
        // Moves the command from EDIT to the variable of this round and leaves EDIT empty. In the
        // first round both are the same, and the command returns to its place.
        environment[variable] = std::exchange(environment["EDIT"], "");
        book.write_file("seen", "");
        terminal user = open("test.enq", two_groups);
        user.wait_for(menu);
        const auto wait_for_new = [&](int count) {
            // grep -c ends with status 1 when it counts nothing, and "|| :" turns that into
            // success, so that a count of 0 is no error.
            user.wait_until(
                [&] { return book.run("grep -c New test.enq || :") == std::to_string(count) + '\n'; },
                "the new text");
        };
        press(user, enter, "Old too");
        // On the canvas the editor gets the statement at the cursor, so one line changes and "Old
        // too" stays.
        press(user, "E", "New");
        press(user, cancel, "Save changes ?");
        press(user, "y", menu);
        user.type(down + "e");
        wait_for_new(2);
        // Kept because the whole file is handed out next, and "seen" must then end with exactly
        // this text.
        const std::string before_the_last = file("test.enq");
        // The steps down that follow count from the top of the list, so they must wait until it is
        // there again.
        user.wait_until([&] { return user.text(2, 2, 1) != " "; }, "the list at its top");
        user.type(down + down + "e");
        wait_for_new(3);
        EXPECT_EQ(file("seen"), "\tprint 'Old'\n--\ndetail\n\tprint 'Old'\n--\n" + before_the_last + "--\n");
        user.wait_until([&] { return user.text(2, 2, 1) != " "; }, "the list at its top");
        user.type(cancel);
        EXPECT_EQ(user.wait_for_end(), 0);
    }
}

TEST_F(report_painting, the_builder_hands_on_the_editor_of_the_machine) {
    need_dictionary();
    use_editor("sed -i s/Old/New/ \"$1\"");
    // With EDIT empty the command can only come from VISUAL, and it has to pass through zorenq to
    // the painter that it starts.
    environment["VISUAL"] = std::exchange(environment["EDIT"], "");
    book.write_file("test.enq", two_groups);
    terminal user = start_tool("zorenq", {"test.enq"});
    user.wait_for("Format: RPT");
    press(user, "r", menu);
    user.type("e");
    // This is the second line of the header, so the painter gave the editor the whole group.
    user.wait_until([&] { return file("test.enq").find("'New too'") != std::string::npos; }, "the edit");
}

TEST_F(report_painting, remove_asks_about_a_group_with_lines_and_goes_by_the_file_as_it_is) {
    terminal user = open("test.enq", two_groups);
    user.wait_for(menu);
    // Written behind the back of the running painter: its list still shows the old file, without
    // the footer and with each section one line higher.
    book.write_file("test.enq", "// Somebody's comment\n" + two_groups + "footer\n");
    // The first r removes nothing and only tells of the change. After that the list goes by the
    // new file, so r has to be pressed again.
    acknowledge(user, "r", "File changed by someone else");
    press(user, "r", "This command group is not empty");
    // Enter alone counts as no, and the header stays.
    leave(user, enter, "This command group is not empty");
    // The footer has no lines and goes without a question. The header, to which the steps up lead
    // back, goes only after a "y".
    leave(user, down + down + "r", "footer");
    press(user, up + up + "r", "This command group is not empty");
    leave(user, "y", "header");
    EXPECT_EQ(file("test.enq"),
              "// Somebody's comment\nselect part-no from parts\nformat is rpt\ndetail\n\tprint 'Old'\n");
}

TEST_F(report_painting, what_came_from_the_editor_is_not_lost_when_the_disk_is_full) {
    // Half of this, 50000 bytes, is the limit below: far more than the small files need, but less
    // than the source.
    constexpr rlim_t padding = 100000;  // so that a limit on files hits only the source
    const std::string head = "// " + std::string(padding, '-') + '\n';
    // Each run adds an empty line to "edits", which counts the calls of the editor.
    use_editor("sed -i 's/Old /Newer /; s/Old/New/' \"$1\"; echo >> edits");
    // A write past the limit raises SIGXFSZ, which would end the painter. Ignored, it lets the
    // write fail with an error instead. A started program inherits this, so it is set before the
    // start and taken back in the test right after.
    const auto former = signal(SIGXFSZ, SIG_IGN);
    terminal user = open("test.enq", head + two_groups);
    signal(SIGXFSZ, former);
    // Changes only the soft limit of the painter. The hard one stays unlimited, so that the soft
    // one can be raised again later.
    const auto limit_files = [&](rlim_t bytes) {
        const rlimit size{bytes, RLIM_INFINITY};
        ASSERT_EQ(prlimit(user.process(), RLIMIT_FSIZE, &size, nullptr), 0);
    };
    user.wait_for(menu);
    limit_files(padding / 2);
    press(user, "e", "Can't create new file");
    press(user, enter, "Save changes ?");
    press(user, "c", "Can't create new file");  // back to the editor
    press(user, enter, "Save changes ?");
    // Compared inside EXPECT_TRUE, so that a failure doesn't print two texts of 100000 letters.
    EXPECT_TRUE(file("test.enq") == head + two_groups);
    limit_files(RLIM_INFINITY);
    // With the limit lifted, "y" saves the text that the painter still holds.
    leave(user, "y", "Save changes ?");
    user.wait_until([&] { return file("test.enq").find("'Newer too'") != std::string::npos; },
                    "the new text");
    // Two runs, the first and the one after "c". The save that succeeded needed no third.
    EXPECT_EQ(file("edits"), "\n\n");
}

TEST_F(report_painting, a_workstation_client_clicks_through_the_menu_and_the_dialogs) {
    make_small_dictionary();
    book.write_file("test.enq",
                    "select part-no part-price from parts order by part-no part-price\nformat is rpt\n"
                    "header\n\tprint 'Parts'\ndetail\n\tprint part-price\n");
    // The painter is started through env -C, which first changes to the directory of the test, so
    // the name test.enq is found there.
    environment["TALVEN"] = book.installation;
    environment["TMPDIR"] = book.temporaries;
    scripted_client user({"env", "-C", book.directory, book.installation / "bin/zorr_pnt", "test.enq"},
                         {.environment = environment});
    user.wait_for("whole report");
    user.point(client_mouse::review_click, 3, 10);
    user.click("Paint");
    // Seven columns for 9(4)V9(2): four digits, the point and two more.
    user.wait_for("_______");
    user.point(client_mouse::double_click, 0, 2);
    user.wait_for("EXPRESSION MODIFY");
    // The click leads straight to the attributes, past the expression and the picture, which must
    // stay as they are.
    user.point(client_mouse::click, 21, 15);
    user.enter("b");
    user.press("Z");
    user.press("Z");

    user.wait_for("whole report");
    user.click("Others");
    user.wait_for("Non-command Group commands");
    user.enter_and_click("72", "Accept");

    user.wait_for("whole report");
    user.click("Add");
    user.wait_for("report footer");
    user.point(client_mouse::review_click, 6, 5);
    user.wait_for("Select Field");
    user.point(client_mouse::review_double_click, 6, 26);
    user.wait_for("*part-no");
    // The first cancel closes the list of fields and the second the dialog. The group is made all
    // the same, as the next wait shows.
    user.press(client_keys::cancel);
    user.press(client_keys::cancel);

    user.wait_for("after part-no part-price");
    user.point(client_mouse::review_double_click, 2, 10);
    user.wait_for("Parts");
    user.press(client_keys::cancel);
    user.wait_for("whole report");
    user.press(client_keys::cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
    // Each dialog has left its trace: "width 72" from the commands outside the groups, "bold" from
    // the item and the new "after" line from the added group.
    EXPECT_TRUE(file("test.enq")
                    .ends_with("format is rpt\nwidth 72\nheader\n\tprint 'Parts'\ndetail\n"
                               "\tprint part-price bold \nafter part-no part-price\n"))
        << file("test.enq");
}
