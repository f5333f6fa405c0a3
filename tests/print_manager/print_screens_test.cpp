// The print manager as a clerk meets it.
#include <csignal>

#include "tests/print_manager/print_site.h"
#include "tests/support/own_network.h"
#include "tests/support/scripted_client.h"

namespace {

using keys::cancel, keys::enter;

// Help lines, which tell that a field or button is waiting.
const std::string at_pattern = "Enter a spool file name", at_owner = "Enter the name of a user";
const std::string at_accept = "Accept the current values", remove_question = "Remove the report ?";

// Drives one run of a program on a terminal. Both step and close wait for the screen to answer, so
// that keys don't run ahead of a question that isn't there yet.
struct clerk : terminal {
    using terminal::terminal;

    void step(const std::string& keys, const std::string& then) {
        type(keys);
        wait_for(then);
    }
    // Waiting for the box first and for its end afterwards matters where the same text comes up
    // again, since a plain step could take the old box for the new one.
    void close(const std::string& keys, const std::string& box) {
        wait_for(box);
        type(keys);
        wait_until_gone(box);
    }
    void open_list(const std::string& owner = "") {
        wait_for(at_pattern);
        step(enter, at_owner);
        step(owner + enter, "Untag-All");
    }
    void extra(const std::string& keys, const std::string& then) {
        step("x", "Extra Menu Options");
        step(keys, then);
    }
    // The titles of the list, with their tags and states.
    void wait_for_rows(const std::string& wanted) {
        // Rows 4 to 20 are read until one is too short to have a title. The tag comes from column
        // 1, 8 letters of title from 49 and the state from 29, with blanks dropped: tag 2, title c
        // and state Y give 2cY|. The list shows Y where the file of a text report has P.
        const auto rows = [this] {
            std::string shown;
            for (int row = 4; row <= 20 && line(row).size() > 49; ++row)
                for (const char letter : text(row, 1, 3) + text(row, 49, 8) + text(row, 29, 1) + '|')
                    if (letter != ' ') shown += letter;
            return shown;
        };
        wait_until([&] { return rows() == wanted; }, wanted);
    }
};

using print_screens = print_site;

}  // namespace

TEST_F(print_screens, the_print_key_opens_the_report_that_a_program_has_spooled) {
    // 90 lines are more than a page holds, so the report has 2 pages, and item-77 lies on the
    // second.
    compile("main", R"(FIELD n PIC 99  FIELD answer PIC X
        PROCEDURE main
          REPORT "Stock" NO-XML NO-MESSAGE WIDTH 80
          FOR n = 1 TO 90  PRINT concat("item-", str(n), ".")  END-FOR
          REPORT FINISHED
          DISPLAY "The program's screen" @ 1,1  ACCEPT answer @ 23,1 HELP "Any letter"
        END-PROCEDURE)");
    clerk user({"env", "-C", directory, "TALVEN=" + installation.string(), "HOME=" + directory.string(),
                installation / "bin/zorspl", "main"});
    user.wait_for("Any letter");
    user.step("\5", "Print/spool the report");
    EXPECT_HOLDS(user.screen(), "2 pages, ");
    user.step("s", "Page 1.1");
    user.step("f", "Find String");
    // Capitals find the small letters of the report, and the line found moves to the top of the
    // screen.
    user.step("ITEM-77" + enter, at_accept);
    user.step(enter, "Page 2.");
    user.wait_until([&] { return user.line(1) == "item-77."; }, "the match on top");
    // Enter keeps the last search text. The search first names the match on the screen, and going
    // on from there finds no other, as item-77 occurs once.
    user.step("f", "Find String");
    user.step(enter, at_accept);
    user.step(enter, "A match was found on the current screen");
    user.step(enter, "No more match was found");
    user.close(enter, "No more match was found");
    user.step(cancel, remove_question);
    user.step("n", "Created by user");
    user.step("p", remove_question);
    user.close("n", remove_question);
    user.wait_for("   Printed");
    user.close(cancel, "Report Manager");
    user.wait_for("The program's screen");
    EXPECT_EQ(run("head -c 6 reports/*"), "PStock");
    EXPECT_HOLDS(contents("paper"), "item-90.");
}

TEST_F(print_screens, the_viewer_holds_lines_skips_pages_and_moves_sideways) {
    text_report(1, ' ', "Row", 3, "", 30);
    // The dollar sign keeps Row 3.10 and its like out. Row 3.1 grows to 7 + 100 + 3 letters, so
    // the word far stands beyond column 80 and comes into view by moving sideways.
    run("sed -i '2s/80/200/; s/Row 3.1$/&" + std::string(100, '.') + "far/' 'reports/#P1'");
    clerk user(command({"-v", "#P1"}));
    const auto answer = [&](const std::string& key, const std::string& prompt, const std::string& text) {
        user.step(key, prompt);
        user.step(text + enter, at_accept);
        user.close(enter, prompt);
    };
    const auto wait_for_line = [&](int row, const std::string& text) {
        user.wait_until([&] { return user.line(row).starts_with(text); }, text);
    };
    user.wait_for("Page 1.1");
    answer("f", "Find String", "row 2.1");
    user.wait_for("Page 2.1");
    user.step("v", "Page 1.1");
    // The first screen ended with Row 1.21. With 3 lines held, rows 1 to 3 stay and the next
    // screen goes on below them with Row 1.22.
    answer("h", "Lines Held", "3");
    user.step("n", "Page 1.2");
    wait_for_line(3, "Row 1.3");
    wait_for_line(4, "Row 1.22");
    user.step(keys::down, "End of Page");
    user.step(keys::finish, "Page 2.1");
    // Five pages back from page 2 would lie before the report; the skip stops on page 1, where
    // going further back says Start of Report.
    answer("s", "Skip Page(s)", "-5");
    user.step("v", "Start of Report");
    user.step("g", "Goto Page");
    user.step("4" + enter, "Must be in range from 0 to 3 inclusive");
    user.close(enter, "Must be in range");
    user.step(enter, at_accept);
    user.step(enter, "Page 3.1");
    user.step("w", "...far");
    user.step("a", "Option not available for 'dumb' terminals");
    user.close(enter, "Option not available");
    user.step("n", "Page 3.2");
    user.step("lllllll", "*** End of Report ***");
    user.step(cancel, remove_question);
    user.type("y");
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(left_over(), "");
}

TEST_F(print_screens, the_viewer_leaves_nothing_of_a_line_that_ended_in_half_a_wide_letter) {
    run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    text_report(1, ' ', "Row", 1, "", 30);
    // 8 letters and 71 dots fill 79 columns, so a letter two columns wide begins in the 80th and
    // half of it fits. Each of its three bytes has \x81 before it, a run of one.
    run("sed -i '2s/80/200/; s/Row 1.15$/&" + std::string(71, '.') +
        R"(\x81\xE5\x81\xB8\x81\x82/' 'reports/#P1')");  // as reports code it
    clerk user(command({"-v", "#P1"}));
    user.wait_for("Row 1.21");
    user.step("n", "Page 1.2");
    user.wait_for("End of Report");
    // The second screen has Row 1.22 to Row 1.30 in its first 9 rows, so row 15, where Row 1.15
    // stood, has to be wiped.
    user.wait_until([&] { return user.line(15).empty(); }, "an empty line");
}

TEST_F(print_screens, actions_in_the_list_hit_the_chosen_reports_with_and_without_the_filter) {
    int number = 0;
    for (const char* title : {"a", "b", "c", "d", "e", "f"})
        ++number, text_report(number, number % 3 == 1 ? 'P' : ' ', title);
    clerk user(command({}));
    user.open_list();
    user.wait_for_rows("b|c|e|f|");
    // The cursor starts on the last row, f, and t moves it down a row where there is one. So e
    // gets tag 1 and loses it at the second t, f becomes 1, and c becomes 2 with the cursor left
    // on e. Printing then follows the tags: f before c.
    user.type(keys::up + "t" + keys::up + "tt" + keys::up + keys::up + "t");  // e only for a moment
    user.wait_for_rows("b|2c|e|1f|");
    user.step("u", "Print all unprinted reports");
    user.close(cancel, "Printer    :");
    user.step("p", "Print all tagged reports");
    user.step(enter, "Remove all tagged reports ?");
    user.close("n", "Remove all tagged");
    EXPECT_EQ(run("tr -s '\\r\\n\\f' ' ' < paper"), "f 1.1 c 1.1 ");
    user.type("n");
    user.wait_for_rows("b|cY|e|fY|");
    user.step("r", remove_question);  // the tag has moved the cursor on to e
    user.close("y", remove_question);
    user.wait_for_rows("b|");
    EXPECT_EQ(states(), "#P1P #P2 #P3P #P4P #P6P ");

    run("cd reports; touch -d '98 minutes ago' '#P2'; touch -d '2 minutes ago' '#P3'");
    clerk later(command({}));  // which sees the new times
    later.open_list();
    later.wait_for_rows("b|");
    later.type("a");
    later.wait_for_rows("aY|b|dY|cY|fY|");
    // Two rows up from the last one is d, and the key f turns its state back to unprinted. The
    // following t tags it and moves on to c, from where three rows up lead to a.
    later.type(keys::up + keys::up + "f");
    later.wait_for_rows("aY|b|d|cY|fY|");
    later.type("t" + keys::up + keys::up + keys::up + "t");
    later.wait_for_rows("2aY|b|1d|cY|fY|");
    later.step("r", "Remove all tagged reports ?");
    later.step("y", "Reports deleted = 2");
    later.close(enter, "Reports deleted");
    later.wait_for_rows("b|cY|fY|");
    later.step("d", "#P3       c");  // the report behind the last one removed
    EXPECT_EQ(states(), "#P2 #P3P #P6P ");
}

TEST_F(print_screens, defaults_survive_a_restart_and_a_refused_value_is_not_kept) {
    text_report(1, 'P', "a");
    text_report(2, 'P', "b");
    {
        clerk user(command({"#P1"}));
        user.wait_for("Print/spool the report");
        user.extra("d", "Personal Defaults");
        user.step("c", "Name of a Printer");
        user.step(keys::help, "TALVEN Printers");
        user.step(keys::down + enter, "(Y)es to make 'Print' option first");
        user.step("n" + enter + enter + "y" + enter + enter, "(Y)es to review only unprinted");
        user.step("n" + enter, "Correct the current values");
        // 49 is just below the lowest scale. After the refusal cancel leaves the fields, and the
        // stored scale is still 80.
        user.step("c" + keys::down + keys::down + "49" + enter, "Scale factor must be between 50 and 100");
        user.close(enter, "Scale factor must");
        user.step(cancel, "Correct the current values");
        user.step(cancel, "Show Print Remove");
    }
    EXPECT_EQ(contents("profile"),
              "[Global]\nPrinter=laser\n\n[zorprint]\nList Sort=U\nList Filter=N\nPrint Option First=N\n"
              "Default Scale=80\nConfirm Reprint=Y\n");
    clerk user(command({}));
    user.open_list();
    user.wait_for_rows("aY|bY|");
    user.step("p", "#P2: Report has previously been printed, reprint it?");
    user.step("y", "Printer    :  laser");
}

TEST_F(print_screens, a_range_from_page_0_starts_with_a_banner_and_each_copy_is_a_job_for_a_device) {
    text_report(1, ' ', "Bill", 4, "INVOICE");
    write_file("head.frm", "[form]");
    // The names of the two forms differ in case. With lp as printer the second is found for a
    // report that asks for INVOICE, and its file goes ahead of the pages.
    write_file("../lib/forms",
               "1,INVOICE,laser,,Y\n2,invoice,lp,\"Blue\",,," + (directory / "head.frm").string() + "\n");
    clerk user(command({"#P1"}));
    user.wait_for("laser");
    user.step("c", at_pattern);
    user.step(enter, "Name of a Form");
    user.step(enter, "Name of a Printer");
    user.step("lp" + enter, "From Page to start");
    // Pages 0 to 2 in three copies. Page 0 stands for the banner, and pages 3 and 4 are left out,
    // so the report isn't marked as printed and nobody asks whether to remove it.
    user.step("0" + enter + "2" + enter + "3" + enter, "Print/spool the report");
    user.step("p", "Pages were left out");
    user.close(enter, "Pages were left out");
    // One copy is the banner and two pages, with the form in front of each of the three. grep cuts
    // these pieces out of the paper and tr joins them.
    const std::string copy = "[form]XJob name  : Bill[form]Bill 1.1[form]Bill 2.1";
    EXPECT_EQ(run("grep -o '\\[form\\]X\\?\\|Job name.*Bill\\|Bill ...' paper | tr -d '\\n'"),
              copy + copy + copy);
    EXPECT_EQ(states(), "#P1 ");

    user.extra("m", "Take all pages ?");
    user.close("n", "Take all pages ?");
    for (const char* last_page : {"4", "3"}) {  // once printed whole, it stays so
        user.step("c", at_pattern);
        user.type(enter + enter + enter + "1" + enter + last_page + enter + enter);
        user.wait_for("Print/spool the report");
        user.step("p", remove_question);
        user.close("n", remove_question);
        EXPECT_EQ(states(), "#P1P ");
    }
}

TEST_F(print_screens, what_was_entered_for_one_report_counts_for_no_other) {
    text_report(1, ' ', "a", 4);
    text_report(2, 'S', "b");
    text_report(3, ' ', "c", 2);
    // The page length stands in the second line of a report, so #P3 alone gets 44. The print
    // screen must show this and the plain defaults, not the pages and copies entered for #P1.
    run("sed -i 2s/66/44/ 'reports/#P3'");
    clerk user(command({"#P1"}));
    user.wait_for("Print/spool the report");
    user.step("c", at_pattern);
    user.step(enter, "Name of a Form");
    user.step(enter, "Name of a Printer");
    user.step(enter, "From Page to start");
    user.step("2" + enter + "3" + enter + "5" + enter, "Print/spool the report");
    user.step("l", "Untag-All");
    user.wait_for_rows("a|bS|c|");
    user.step("p", at_accept);
    for (const char* value :
         {"From Page  :  1 ", "To Page    :  9999", "Copies     :  1 ", "Page length:  44"})
        EXPECT_HOLDS(user.screen(), value);
    user.close(cancel, "Page length");

    // Both b and c are tagged, but b in state S is passed over, so the paper gets the two pages of
    // c once.
    user.type(keys::up + "tt");
    user.wait_for_rows("a|1bS|2c|");
    user.step("o", "TALVEN Printers");
    user.type("lp" + enter);
    user.wait_for_rows("a|1bS|2cY|");
    user.step("n", "Untag-All");  // nobody asks whether to remove them: one isn't printed
    EXPECT_EQ(run("tr -s '\\r\\n\\f' ' ' < paper"), "c 1.1 c 2.1 ");
    user.wait_for_rows("a|bS|cY|");
}

TEST_F(print_screens, tagged_reports_go_into_one_file_and_one_mail) {
    text_report(1, ' ', "a", 2);
    text_report(2, ' ', "b");
    run("printf 'ann:1\\nbob:1\\n' >> ../lib/zoruser; printf 'ann\\nbob\\n' > ../diary/Lall");
    clerk user(command({}));
    user.open_list();
    // The cursor opens on the last row, so one step up reaches a, and the second t falls on b.
    // File and mail then take the reports in the order of these tags.
    user.type(keys::up + "tt");
    user.wait_for_rows("1a|2b|");
    user.extra("t", "Name of the text file");
    user.step("../out" + enter + "n" + enter + enter, at_accept);
    user.step(enter, "Text file '../out' created");
    user.close(enter, "created");
    EXPECT_EQ(contents("out"), "a 1.1\n\fa 2.1\n\fb 1.1\n");

    user.extra("t", "Name of the text file");
    user.step("../paper" + enter, "WARNING: File exists, Overwrite ?");
    user.close("n", "WARNING");
    user.step(cancel, at_accept);
    user.close(enter, "Convert to a Text File");  // accepts, but not the name that was refused

    user.extra("m", "User name(s) to send");
    user.step(keys::help, "all (L Pub)");
    user.step(keys::help, "Public List - all");
    // The star marks bob in the list of two, so ann gets nothing although the list has her too.
    user.step(keys::down + enter, "*bob");
    user.close(cancel, "Public List");
    user.step(cancel, "(Y)es to send the mail registered");
    user.step("y" + enter + "Both" + enter + "See" + enter + keys::finish, "Untag-All");
    user.wait_until_gone("Send a report(s)");
    user.step("d", "Created by user");
    EXPECT_EQ(mails() + contents("paper"),
              "To: bob\nSubject: Both\n\nSee\n\n\n\n\n\na 1.1\na 2.1\n\nb 1.1\n");
    EXPECT_HOLDS(contents("mail/bob"), "Status: G\n");
}

// A colleague renames them while the user writes his letter.
TEST_F(print_screens, another_report_that_has_got_the_name_of_the_chosen_one_isn_t_mailed) {
    text_report(1, ' ', "Wages");
    text_report(2, ' ', "Prices");
    run("echo bob:1 >> ../lib/zoruser");
    clerk user(command({}));
    user.open_list();
    user.extra("m", "User name(s) to send");
    user.type("bob" + enter);
    // The move replaces Prices: the name #P2 now leads to Wages, while the clerk still has Prices
    // chosen.
    run("mv 'reports/#P1' 'reports/#P2'");
    user.close(keys::finish, "Send a report(s)");
    user.close(enter, "another report has the name now: '#P2'");
    // The row of #P2 has taken the new title, and that of #P1 still stands although its file is
    // gone. Having seen Wages, the clerk can mail #P2 now.
    user.wait_for_rows("Wages|Wages|");
    EXPECT_EQ(mails(), "");
    user.extra("m", "User name(s) to send");
    user.type("bob" + enter);
    user.close(keys::finish, "Send a report(s)");
    user.step("d", "Created by user");
    EXPECT_HOLDS(mails(), "To: bob\nSubject: Wages\n");
}

TEST_F(print_screens, a_printer_has_a_form_type_and_a_queue) {
    clerk user(command({}));
    user.wait_for(at_pattern);
    user.step(enter, at_owner);
    user.step(enter, "No reports found");
    user.step(enter, "Set form type for a printer");
    user.step("f", "Form Type Maintenance");
    user.step("laser" + enter + "CHEQUE" + enter, at_accept);
    user.step(enter, "Form type changed");
    user.close(enter, "Form type changed");
    EXPECT_EQ(run("tr -s '\\0' ' ' < ../lib/formtype"), "laser CHEQUE ");
    user.step("p", "Choose a Printer");
    user.step("laser" + enter, at_accept);
    user.step(enter, "queue of laser");
}

TEST_F(print_screens, a_lower_level_is_refused_until_he_is_granted_access_and_mailed_once) {
    if (!has_other_users()) GTEST_SKIP() << "needs the super-user";
    text_report(1, ' ', "Wages");
    const std::string ledger = xml_report();
    run("chown daemon reports/*; echo ann:1 >> ../lib/zoruser");
    for (const std::string& name : {std::string("#P1"), ledger}) {
        EXPECT_HOLDS(zorprint("-t '" + name + "' /dev/null", "nobody"), "higher security level");
        // The second round names nobody again, who has access already, and daemon, who owns the
        // report. Neither gets mail for it, so the two reports together send two letters to ann
        // and two to nobody.
        for (const char* users : {"nobody", "nobody ann daemon"}) {
            clerk owner(command({name}, "daemon"));
            owner.wait_for("Print/spool the report");
            owner.extra("g", "User name(s) to allow access");
            owner.step(users + enter + enter + enter + enter + enter + enter + enter, at_accept);
            owner.close(enter, "Grant user(s)");
            owner.step("x", "Extra Menu Options");
        }
        EXPECT_EQ(zorprint("-t -q '" + name + "' /dev/null", "nobody"), "<0>\n");
    }
    EXPECT_EQ(run("grep -h '^To: ' mail/*; cat reports/*.acl"),
              "To: ann\nTo: ann\nTo: nobody\nTo: nobody\nann,nobody\n");
    // A text report keeps its access list in a line of 80 characters, here 10 of names and 70
    // blanks, while the XML report has it in the .acl file.
    EXPECT_EQ(contents("reports/#P1"),
              " Wages\n66,80\n1\n\nann,nobody" + std::string(70, ' ') + "\n\fWages 1.1\n");
    clerk user(command({"#P1"}, "nobody"));
    user.wait_for("This report is owned by 'daemon'");
    user.step("n", "Print/spool the report");
    user.step("s", "Wages 1.1");
}

TEST_F(print_screens, two_managers_take_turns_at_the_forms_and_a_signal_ends_a_turn) {
    text_report(1, ' ', "a");
    // Anybody could have written that dora is in process 1, which lives as long as the machine.
    write_file("../lib/forms.lok",
               std::string(4, '\0') + "dora" + std::string(19, '\0') + '\1' + std::string(4, '\0'));
    // The entry for dora names a process that doesn't end, so a clerk who waited for it would wait
    // for good.
    clerk first(command({"#P1"})), second(command({"#P1"}));
    for (clerk* user : {&first, &second}) {
        user->wait_for("Print/spool the report");
        user->extra("i", "Personal Default Forms");
    }
    for (const auto& [user, name] : {std::pair(&first, "A,'1'"), {&second, "B"}}) {
        user->step("a", "Add a new system form");
        user->step("a", "Form Description:");
        user->step(name + enter + "lp" + enter + enter + enter + "5\" wide" + enter, at_accept);
        user->close(enter, "Form Description:");
        user->step(cancel, "Maintain the forms of all users");
    }
    // A double quote inside a value is written as in a shell: the quoted part ends, the quote
    // follows between apostrophes, and a new part begins. The comma and the apostrophes of the
    // first name need the outer quotes alone.
    EXPECT_EQ(contents("../lib/forms"), "1,\"A,'1'\",lp,\"5\"'\"'\" wide\",Y\n2,B,lp,\"5\"'\"'\" wide\",Y\n");
    first.step("a", "Add a new system form");
    EXPECT_HOLDS(first.screen(), "S B                       lp              5\" wide");
    // The first clerk is still adding a form and so holds the turn. Ending him by SIGTERM has to
    // give it free, or the second would wait on.
    second.step("a", "Waiting for forms.lok file...");
    kill(first.process(), SIGTERM);
    EXPECT_EQ(first.wait_for_end(), SIGTERM);
    second.wait_for("Add a new system form");
}

TEST_F(print_screens, forms_that_cant_be_read_are_not_shown_as_none) {
    if (!has_other_users()) GTEST_SKIP() << "needs the super-user";
    text_report(1, ' ', "a");
    write_file("../lib/forms", "1,INVOICE,lp,\"White\"\n");
    // daemon may write in the directory but not read forms. An empty list would pass the lack of
    // permission off as a lack of forms.
    run("chmod 777 ../lib; chmod 600 ../lib/forms; chown daemon 'reports/#P1'; echo daemon:9 >> "
        "../lib/zoruser");
    clerk user(command({"#P1"}, "daemon"));
    user.wait_for("Print/spool the report");
    user.extra("i", "Personal Default Forms");
    user.step("a", "Can't open the file");
}

TEST_F(print_screens, a_personal_default_form_chooses_the_printer_until_its_definition_is_gone) {
    text_report(1, ' ', "a", 1, "INVOICE");
    // INVOICE is defined three times. Without a choice of his own the user gets White; his choice
    // of the second line, Blue, must outlive the program.
    write_file("../lib/forms", "1,INVOICE,laser,\"White\",Y\n2,INVOICE,lp,\"Blue\"\n3,INVOICE,gone\n");
    {
        clerk user(command({"#P1"}));
        user.wait_for("White");
        user.extra("i", "Personal Default Forms");
        user.step("m", "TALVEN System Form - 'INVOICE'");
        user.step(keys::down + keys::down + enter, "U INVOICE");
        user.type(cancel);
        // The profile is awaited because the clerk ends with this block, possibly before it has
        // been written.
        user.wait_until([&] { return std::filesystem::exists(directory / "profile"); }, "the stored choice");
    }
    clerk(command({"#P1"})).wait_for("Blue");
    // With the chosen line gone, the next run says so and drops the choice, which is why the run
    // after it is silent about it.
    run("sed -i 2d ../lib/forms");
    EXPECT_HOLDS(zorprint("-d"), "There are 1 personal default forms now invalid, Please check\n");
    EXPECT_EQ(zorprint("-d"), "0 reports deleted\n<0>\n");
}

TEST_F(print_screens, an_access_list_is_not_written_through_a_link) {
    const std::string ledger = xml_report();
    // The .acl name leads out of the reports to another file. Had the list been written through
    // the link, other would have a name in it; and as no access is granted, ann gets no mail.
    run("echo ann:1 >> ../lib/zoruser; touch other; ln -s ../other reports/" + ledger.substr(0, 5) + ".acl");
    clerk owner(command({ledger}));
    owner.wait_for("Print/spool the report");
    owner.extra("g", "User name(s) to allow access");
    owner.step("ann" + enter + enter + enter + enter + enter + enter + enter, at_accept);
    owner.step(enter, "Error re-opening print file");
    EXPECT_EQ(run("cat other mail/*"), "");
}

TEST_F(print_screens, an_ordinary_user_manages_the_reports_of_a_file_server) {
    if (!has_other_users() || !own_network().ready) GTEST_SKIP() << "needs the super-user";
    terminal(command({"-h", "127.0.0.1:"})).wait_for("Connecting to 127.0.0.1");  // no server runs yet
    text_report(1, ' ', "Far", 2, "", 600);
    const std::string ledger = xml_report();
    run("mv reports far; chown nobody far/*; zorserver \"$PWD\" > server.log 2>&1");
    // A shared_ptr calls its deleter even for a null pointer, so the server is stopped whenever
    // the test leaves this scope. Being declared before the clerk, it is destroyed after him.
    const std::shared_ptr<void> server(nullptr, [this](void*) { run("zorserver -s"); });
    clerk user(command({"-h", "127.0.0.1:" + (directory / "far").string()}, "nobody"));
    user.open_list();
    user.wait_for_rows("Far|LedgerB|");
    user.step("p", "Print a report");
    user.step(enter, remove_question);
    user.close("n", remove_question);
    EXPECT_HOLDS(contents("paper"), "sheet-3");
    EXPECT_HOLDS(contents("far/" + ledger), "<printed>Y</printed>");
    user.step("r", remove_question);
    user.close("y", remove_question);
    user.wait_for_rows("Far|");
    user.step("s", "Display a Report");
    user.step(enter, "Far 1.21");
    user.step("t", "Far 2.21");
    user.step("v", "Far 1.21");
    user.step(cancel, remove_question);
    user.step("n", "Untag-All");
    user.step("o", "TALVEN Printers");
    user.step("la" + enter, remove_question);
    EXPECT_HOLDS(contents("jobs"), "Far 2.600");
    // The directory far has lost the XML report with its companions, and no fetched copy stays in
    // the temporary directory although the manager is still running.
    EXPECT_EQ(run("ls far; head -1 far/*; find \"$TMPDIR\" -type f"), "#P1\nPFar\n");
    user.close("n", remove_question);
    // The copy has the same contents and times, so these don't tell it apart; it is still another
    // file, and the manager has to notice.
    run("cp -p 'far/#P1' another; mv another 'far/#P1'");
    user.step("p", "another report has the name now: '#P1'");
}

TEST_F(print_screens, a_workstation_gets_the_pages_of_an_xml_report_and_a_file) {
    const std::string ledger = xml_report();
    // A colleague has had a say in it.
    run(R"(cd reports; chmod 777 .; sed -i "1a<?xml-stylesheet type='text/xsl' href='http://b/'?>" *.xml
        sed -i 's|<body|<script>steal()</script>&|' *.xsl)");
    // The two versions of the client are served differently: the first is told 0 pages at the
    // start, the other 3. Both begin with the first sheet alone and get the number 3 in a second
    // call.
    for (const auto& [version, pages_at_start] : {std::pair("6.5V8F", 0), {"4.0V", 3}}) {
        scripted_client user(command({ledger}), {.version = version});
        const auto viewer_call = [&](int function) {
            return *std::find_if(
                user.messages.rbegin(), user.messages.rend(),
                [&](const client_message& one) { return one.command == "xv" && one['F'] == function; });
        };
        user.click("Show");
        user.request();
        EXPECT_EQ(viewer_call(1)['A'], pages_at_start);
        EXPECT_EQ(viewer_call(2)['A'], 3);
        const std::string start = user.transfers[viewer_call(1)['I']].data;
        EXPECT_TRUE(start.find("sheet-1") != start.npos && start.find("sheet-2") == start.npos) << start;
        const std::string stylesheet = user.transfers[viewer_call(1)['I'] + 1].data;
        EXPECT_HOLDS(stylesheet, "<xsl:template match=\"/report/detail\">");
        // What the colleague put in must not reach the viewer: his stylesheet line is left out of
        // the page, and the script is gone from the templates.
        EXPECT_EQ(start.find("http://b"), start.npos);
        EXPECT_EQ(stylesheet.find("steal"), stylesheet.npos);
        // The viewer's reply asks for the next match of sheet-3, and the answer comes in a
        // transfer whose number is under T.
        user.reply("r" + std::to_string(0x7FFF0002) + "S;find=next,text=sheet-3");
        user.request();
        EXPECT_HOLDS(user.transfers[viewer_call(5)['T']].data, "sheet-3");
        user.reply("r0S");
        user.wait_for(remove_question);
        user.click("No");

        user.click("Xtra");
        user.click("Send to Zorclient");
        user.enter("c:\\ledger.xml");
        user.enter("x");
        user.click("Accept");
        user.wait_for("PC text file 'c:/ledger.xml' created");
        // Apart from carriage returns the file is compared byte for byte: the name with its
        // backslash turned, the report just as it is on disk, the colleague's line included, and
        // the closing byte.
        std::string sent = user.line.bytes();
        std::erase(sent, '\r');
        EXPECT_HOLDS(sent, "\33dPc:/ledger.xml" + contents("reports/" + ledger) + '\24');
    }
}

TEST_F(print_screens, the_list_and_the_summary_work_at_a_workstation) {
    text_report(1, ' ', "Stock");
    text_report(2, ' ', "Debtors");
    scripted_client user(command({}));
    user.press(client_keys::enter);
    user.press(client_keys::enter);
    user.wait_for("Debtors");
    user.click("Xtra");
    user.click("User-Summary");
    user.click("Number-of-reports");
    user.wait_for("(Number of reports order)");
    user.click("List");
    // One row up from the last leads to Stock. The list underneath, which had both reports, must
    // have lost it too after the two cancels.
    user.press(client_keys::up);
    user.click("Remove");
    user.click("Yes");
    user.press(client_keys::cancel);
    user.press(client_keys::cancel);
    user.wait_for("Debtors");
    EXPECT_EQ(user.screen().find("Stock"), std::string::npos) << user.screen();
    EXPECT_EQ(states(), "#P2 ");
}

TEST_F(print_screens, the_summary_lists_the_reports_of_a_user_who_is_gone) {
    if (geteuid() != 0) GTEST_SKIP() << "needs the super-user";
    text_report(1, ' ', "Stock");
    text_report(2, ' ', "Orphan");
    run("chown 54321 'reports/#P2'");
    clerk user(command({}));
    user.open_list(" ");
    user.extra("u", "Select the sort order");
    // A user number that has no name is shown as it is.
    user.step(enter, "54321");
    user.type(enter);
    user.wait_for_rows("Orphan|");
}

TEST_F(print_screens, who_gets_only_one_report_can_remove_none) {
    text_report(1, ' ', "Bill");
    clerk user(command({"-r", "#P1"}));
    user.wait_for("Print/spool the report");
    for (const char* shown : {"Print", "Show", "Correct", "Xtra"})
        EXPECT_GE(user.find(shown).row, 0) << shown;
    for (const char* hidden : {"Remove", "Flag", "List", "Other", "Window"})
        EXPECT_LT(user.find(hidden).row, 0) << hidden;
    user.step("x", "Extra Menu Options");
    EXPECT_LT(user.find("Remove").row, 0) << user.screen();
}

TEST_F(print_screens, nobody_is_asked_to_remove_a_report_that_was_not_printed) {
    text_report(1, ' ', "Bill");
    // One record of 80 bytes, 30 for the printer and 50 for its form type, with zero bytes as
    // padding. The report has no form, so a printer set to CHEQUE makes the manager ask about the
    // stationery.
    run("printf '%-30s%-50s' laser CHEQUE | tr ' ' '\\0' > ../lib/formtype");
    clerk user(command({"#P1"}));
    user.wait_for("Print/spool the report");
    user.step("o", "TALVEN Printers");
    user.step("la" + enter, "Is the correct stationery in the printer");
    user.step(cancel, "Error in print setup of");
    user.close(enter, "Error in print setup of");
    EXPECT_EQ(contents("jobs"), "");
    stand_in("spooler", "exit 3");
    user.step("o", "TALVEN Printers");
    user.step("la" + enter, "Is the correct stationery in the printer");
    user.step("y" + enter, "Error printing file (status 3)");
    user.close(enter, "Error printing file");
    // The key s opens the report at once, which it wouldn't with a remove question in the way.
    user.step("s", "Page 1.1");
    EXPECT_EQ(states(), "#P1 ");
}

TEST_F(print_screens, the_terminals_printer_gets_a_job_for_each_copy_and_nothing_of_the_screen) {
    text_report(1, ' ', "Bill", 2);
    clerk user(command({"#P1"}));
    user.wait_for("Print/spool the report");
    user.step("c", at_pattern);
    user.step(enter, "Name of a Form");
    user.step(enter, "Name of a Printer");
    user.step("slave" + enter, "slave printer must be attached");
    user.step(enter + enter + "2" + enter, "Print/spool the report");
    user.step("p", remove_question);
    user.wait_for("Created by user");
    // The two sequences switch the terminal's printer on and off, and bytes refers to what the
    // terminal has received.
    const std::string on = "\33[5i", off = "\33[4i", &bytes = user.bytes();
    std::string paper;
    // Collects what lies between each on and the next off. Screen output that strayed in would
    // show up in paper, where two copies of two pages are expected; control bytes are dropped
    // before the comparison.
    for (std::size_t from = 0; (from = bytes.find(on, from)) != bytes.npos;) {
        from += on.size();
        paper += bytes.substr(from, bytes.find(off, from) - from);
    }
    std::erase_if(paper, [](char byte) { return byte < ' '; });
    EXPECT_EQ(paper, "Bill 1.1Bill 2.1Bill 1.1Bill 2.1");
    EXPECT_EQ(states(), "#P1P ");
}

TEST_F(print_screens, a_double_click_repeats_the_last_choice_on_its_row) {
    for (const int number : {1, 2, 3}) text_report(number, ' ', "Stock");
    scripted_client user(command({}));
    user.press(client_keys::enter);
    user.press(client_keys::enter);
    // The cursor is on the last row, so Flag marks #P3. Each double click then flags the report on
    // its own row and leaves #P3 as it is.
    user.click("Flag");
    user.request();
    user.point(client_mouse::double_click, 4, 9);  // on the first row
    user.request();
    EXPECT_EQ(states(), "#P1P #P2 #P3P ");
    user.point(client_mouse::review_double_click, 5, 9);
    user.request();
    EXPECT_EQ(states(), "#P1P #P2P #P3P ");
}

TEST_F(print_screens, a_workstation_shows_a_wide_report_in_the_chosen_scale) {
    text_report(1, ' ', "Wide");
    run("sed -i '2s/80/132/' 'reports/#P1'");
    scripted_client user(command({"-v", "#P1"}));
    // Gives the newest message whose text starts with the first line of the report, in raw form,
    // because the scale is part of it.
    const auto scale_of_text = [&] {
        user.wait_for("Wide 1.1");
        return std::find_if(
                   user.messages.rbegin(), user.messages.rend(),
                   [](const client_message& one) { return one.text && one.text->starts_with("Wide 1.1"); })
            ->raw;
    };
    EXPECT_HOLDS(scale_of_text(), "80");
    user.click("Scale");
    user.enter("60");
    user.click("Accept");
    EXPECT_HOLDS(scale_of_text(), "60");
}
