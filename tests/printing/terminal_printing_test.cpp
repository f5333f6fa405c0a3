// Printing as the user at a terminal meets it: the print keys, his own printer, and the questions of a job.
#include "tests/printing/site.h"

using terminal_printing = site;

// Ctrl-E and Ctrl-F, as a keyboard sends them.
const std::string print_manager_key = "\5", screen_print_key = "\6";

TEST_F(terminal_printing, the_screen_print_key_spools_the_screen_for_the_print_manager) {
    // Notes the start of the file it is given, its option and the report's name without the
    // digits, which differ from run to run. Then it shows its directory and waits for a key, so
    // that the test can see it on the screen.
    stand_in("zorprint",
             "head -c 11 \"$2\" > given; echo \" $1 ${3##*/}\" | tr -d 0-9 >> given; echo managing "
             "${PWD##*/}; read key");
    compile("main", R"(FIELD answer PIC X
        PROCEDURE main BOX @ 2,3 TO @ 5,12
          DISPLAY "Hi" @ 3,5 BOLD ACCEPT answer @ 4,5
          IF cd("reports") DISPLAY "elsewhere" @ 7,5 END-IF ACCEPT answer @ 8,5 END-PROCEDURE)");
    terminal user = start();
    user.wait_for("Hi");
    user.type(screen_print_key);
    user.wait_for("SPOOLED: Screen Print - ");
    const std::string report = run("cat reports/*");
    EXPECT_EQ(report.substr(0, 50), " TALVEN Screen Print\n0,80\n0000000001\nScreen Print\n");
    // The screen may show what is meant for this user alone, so nobody else may read the report.
    EXPECT_EQ(run("stat -c %a reports/*"), "600\n");
    EXPECT_HOLDS(report, "\1\300\20\34\34");
    EXPECT_HOLDS(report, "\34\34\23\1\200\n");
    EXPECT_HOLDS(report, "\1\300\31\1\200 \1\202Hi\1\200");
    user.type(keys::enter);
    user.wait_until_gone("SPOOLED");

    user.type(print_manager_key);
    user.wait_for("managing");
    user.type(keys::enter);
    user.wait_for("Hi");
    EXPECT_EQ(run("cat given"), "curses dump -s #P\n");

    user.type("x" + keys::enter);
    user.wait_for("elsewhere");
    user.type(print_manager_key);
    // The program has gone to reports with cd, and the print manager has to start there too. That
    // is also why given is now found in that directory.
    user.wait_for("managing reports");
    user.type(keys::enter);
    user.wait_for("elsewhere");
    EXPECT_EQ(run("cat reports/given"), "curses dump -s \n");  // without the report of the other place
    user.type("x" + keys::enter);
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(run("find $TMPDIR -type f"), "");
}

TEST_F(terminal_printing, the_terminals_printer_gets_the_report_and_nothing_of_the_screen) {
    set_printers("mine, dev=slave, form=../letterhead");
    // The letterhead tries to switch the printer off in the middle, with a seven-bit and an
    // eight-bit sequence and with flow control bytes mixed in. Dropping the final i is enough to
    // spoil them: \33[4iB reaches the paper as \33[4B.
    write_file("../letterhead",
               "A\33[4iB\x9B"
               "4iC\33\x11[\x13"
               "4iD\n");  // nothing on paper speaks to the terminal
    compile("main", R"(FIELD n PIC 9
        PROCEDURE main REPORT DIRECT "mine" NO-XML NO-MESSAGE
          FOR n = 1 TO 3 PRINT "line" n DISPLAY "screen" @ n,1 END-FOR
          REPORT FINISHED MESSAGE "done"
        END-PROCEDURE)");
    terminal user = start();
    user.wait_for("done");
    const std::string on = "\33[5i", off = "\33[4i", &bytes = user.bytes();
    std::string paper;
    // The printer is switched on and off more than once, because the screen is written between the
    // lines. What stands between on and off is put together here, and anything of the screen in it
    // would show up in the comparison.
    for (std::size_t from = 0; (from = bytes.find(on, from)) != bytes.npos;) {
        from += on.size();
        paper += bytes.substr(from, bytes.find(off, from) - from);
    }
    EXPECT_EQ(paper,
              "A\33[4B\x9B"
              "4C\33\x11[\x13"
              "4D\nline 1\r\nline 2\r\nline 3\r\n\f");
    EXPECT_LT(bytes.find("screen"), bytes.find("line 3"));
}

TEST_F(terminal_printing, other_stationery_is_asked_for) {
    set_printers("office, sysname=q, lpr=cp $1 paper");
    // The first report finds no form on record and asks nothing. Invoice is refused and spooled,
    // so Letter is still the current form when Label comes; that one is accepted and becomes the
    // current form. Cheque is refused as well, but has an XML report that is kept.
    compile("main", R"(PROCEDURE main
          REPORT DIRECT "office" NO-XML NO-MESSAGE FORM "Letter" REPORT FINISHED
          REPORT DIRECT "office" NO-XML NO-MESSAGE FORM "Invoice" PRINT "refused" REPORT FINISHED
          REPORT DIRECT "office" NO-XML NO-MESSAGE FORM "Label" PRINT "accepted" REPORT FINISHED
          REPORT DIRECT "office" NO-MESSAGE FORM "Cheque" PRINT "kept"
        END-PROCEDURE)");
    terminal user = start();
    user.wait_for("The current indicated form type for this printer is : Letter");
    user.type("x" + keys::enter);
    user.wait_for("Answer 'Y' or 'N' only");
    user.type(keys::enter + "n" + keys::enter);
    user.wait_for("Spool instead?");
    user.type("y");
    user.wait_for("The current indicated form type for this printer is : Letter");
    user.type("y" + keys::enter);
    user.wait_for("The current indicated form type for this printer is : Label");
    user.type("n" + keys::enter);
    user.wait_for("The report is kept in");
    user.type(keys::enter);
    EXPECT_EQ(user.wait_for_end(), 0);
    // cp overwrites paper, so it holds the last report that was printed. The form is on record
    // under q, the sysname, and not under office.
    EXPECT_EQ(run("cat paper; grep -c refused reports/#*; grep -c kept reports/*.xml; tr -d '\\0' < "
                  "../lib/formtype"),
              "accepted\r\n\f1\n1\nqLabel");
}
