// The print manager as night jobs use it: what it does to which reports, and its status.
#include <fcntl.h>
#include <sys/file.h>

#include "lib/descriptor.h"
#include "tests/print_manager/print_site.h"

using print_commands = print_site;

// A wrong command line gives the usage text and status 254, while a well-formed command that can't
// do its work gives a message and status 255. The last check shows that #P1 was neither printed,
// mailed nor marked anew.
TEST_F(print_commands, mistakes_in_the_command_line_touch_nothing) {
    text_report(1, 'P', "Stock");
    for (const char* arguments : {"-x", "report.txt", "a.b.xml", "-d old", "-d -5", "-d 1 2 3", "-t '#P1'",
                                  "-h", "-r", "-s", "-s a b c", "-b -m", "'#P1' -m"}) {
        const std::string said = zorprint(arguments);
        EXPECT_TRUE(said.starts_with("Usage: zorprint\n       zorprint [-?]\n") && said.ends_with("<254>\n"))
            << arguments << said;
    }
    const std::pair<const char*, const char*> failures[] = {
        {"'#P2' lp", "Can't open the file '#P2'\n"},
        {"'none/#P1' lp", "Can't change directory to none\n"},
        {"'#P1' nowhere", "Error in print setup of #P1 report\n"},
        {"'#P1' -m no-such-user", "No valid recipient has been specified\n"},
        {"-t '#P2' out", "No reports found for user\n"},
        {"-t '#P1' none/out", "Can't create file 'none/out' (errno=2)\n"},
        {"-v 7", "7 does not exist or insufficient privileges\n"}};
    for (const auto& [arguments, message] : failures)
        EXPECT_HOLDS(zorprint(arguments), std::string(message) + "<255>");
    EXPECT_EQ(zorprint("-t -q '#P2' out"), "<255>\n");
    EXPECT_EQ(run("ls reports; cat paper jobs mail/*") + states(), "#P1\n#P1P ");
}

// A blank state is picked by -p, a B by -b, and P and S by neither. A report asked for by name is
// printed whatever its state, and an S stays S afterwards.
TEST_F(print_commands, a_run_prints_what_waits_and_marks_it) {
    text_report(1, ' ', "Stock", 2);
    text_report(2, 'P', "Old");
    text_report(3, 'B', "Debtors");
    text_report(4, 'S', "Running");
    const std::string ledger = "reports/" + xml_report(), before = contents(ledger);
    write_file("reports/data.xml", "<orders><printed>N</printed></orders>\n");

    EXPECT_HOLDS(zorprint("-b laser"), "Now printing #P3 - Debtors\nNow printing " + ledger.substr(8) +
                                           " - Ledger\n2 reports printed\n<0>");
    EXPECT_HOLDS(contents("jobs"), "<1 copies>\nDebtors 1.1\n");
    EXPECT_HOLDS(contents("jobs"), "sheet-3");
    std::string marked = before;
    // The opening tag has 9 characters, so adding 9 lands on the B itself. Marking may change this
    // one byte and nothing else.
    marked[marked.find("<printed>B") + 9] = 'Y';
    EXPECT_EQ(contents(ledger), marked);

    EXPECT_EQ(zorprint("-p"), "Now printing #P1 - Stock\n1 report printed\n<0>\n");
    EXPECT_EQ(run("tr -s '\\r\\n\\f' ' ' < paper"), "Stock 1.1 Stock 2.1 ");
    EXPECT_EQ(zorprint("'#P4' lp"), "Now printing #P4-Running\n<0>\n");
    // The first 5 characters are the number before .xml, which is enough to name the report.
    EXPECT_HOLDS(zorprint(ledger.substr(8, 5) + " laser"),
                 "Now printing " + ledger.substr(8) + "-Ledger\n<0>");
    EXPECT_EQ(states(), "#P1P #P2P #P3P #P4S ");
    EXPECT_EQ(run("cat reports/data.xml; find \"$TMPDIR\" -mindepth 1"),
              "<orders><printed>N</printed></orders>\n");
}

TEST_F(print_commands, forms_and_titles_have_as_many_letters_as_columns) {
    // Without conv=notrunc dd would cut the file off behind the byte it writes.
    run("printf M | dd of=../lib/zorctrl bs=1 seek=232 conv=notrunc 2> /dev/null");
    // Greek letters take 2 bytes in UTF-8: the form has 28 characters in 53 bytes, the title 49 in
    // 93. Fields measured in bytes could cut them short.
    const std::string form = "Τιμολόγιο πώλησης με πίστωση",
                      title = "Συμφωνητικό μίσθωσης κατοικίας για τη Θεσσαλονίκη";
    write_file("head.frm", "[form]");
    write_file("../lib/forms", "1," + form + ",lp,,Y,," + (directory / "head.frm").string() + '\n');
    compile("bill", "PROCEDURE main REPORT \"" + title + "\" FORM \"" + form +
                        "\" NO-XML NO-MESSAGE PRINT \"Bill\" END-PROCEDURE");
    run("zorspl -b 0 bill");
    EXPECT_HOLDS(zorprint("-p"), " - " + title + "\n");
    EXPECT_HOLDS(contents("paper"), "[form]Bill");
}

// A colleague gives its name to a private one while the converter starts.
TEST_F(print_commands, no_other_report_is_printed_by_the_name_of_the_open_one) {
    const std::string ledger = xml_report();
    run("cd reports; umask 077; sed s/sheet-/secret-/ " + ledger +
        " > wages; mv ../../bin/zorxmlprint ../../bin/kept");
    stand_in("zorxmlprint", "mv wages " + ledger + "; exec \"$TALVEN/bin/kept\" \"$@\"");
    zorprint(ledger + " laser");
    // No output from ls proves that the swap took place. grep ends with status 1 when it counts 0,
    // which the closing true covers.
    EXPECT_EQ(run("ls reports/wages 2> /dev/null; grep -c secret jobs; true"), "0\n");
}

// What happens while the first report is with the spooler.
TEST_F(print_commands, a_run_leaves_to_others_what_they_print_or_remove) {
    const std::string other_run = "\"$TALVEN/bin/zorprint\" -p laser";
    // In the first case the other run finds Stock held and takes Debtors, which the first run then
    // leaves alone. After kill -9 Stock has no mark, so the other run prints it again; 137 is 128
    // plus signal 9. A plain kill lets the current report be finished and marked before the run
    // ends with 15. A report removed meanwhile is no failure.
    const struct {
        std::string meanwhile, printed, marked;
    } cases[] = {{other_run, "Stock 1.1 Debtors 1.1 <0", "#P1P #P2P "},
                 {"kill -9 $PPID; " + other_run, "Stock 1.1 Stock 1.1 Debtors 1.1 <137", "#P1P #P2P "},
                 {"kill $PPID", "Stock 1.1 <15", "#P1P #P2 "},
                 {"rm '#P2'", "Stock 1.1 <0", "#P1P "}};
    for (const auto& [meanwhile, printed, marked] : cases) {
        text_report(1, ' ', "Stock");
        text_report(2, ' ', "Debtors");
        // The directory begun has to go before each case: mkdir succeeds for the first job alone,
        // and that job does what the case asks for.
        run("rm -rf jobs begun");
        stand_in("spooler",
                 "cd \"$TALVEN/data\"; cat \"$2\" >> jobs; mkdir begun 2> /dev/null || exit 0; cd reports; " +
                     meanwhile);
        const std::string said = zorprint("-p laser");
        const std::string status = said.substr(said.find('<'), said.find('>') - said.find('<'));
        EXPECT_EQ(run("tr -s '\\r\\n\\f' ' ' < jobs") + status, printed) << said;
        EXPECT_EQ(states(), marked) << meanwhile;
    }
}

TEST_F(print_commands, the_directory_of_a_named_report_holds_against_the_environment) {
    text_report(1, ' ', "Other");
    // Both directories now have a #P1, so the title in the message tells whether the path in the
    // argument has won over REPORTDIR.
    run("mv reports elsewhere; mkdir reports");
    text_report(1, ' ', "Named");
    EXPECT_HOLDS(status_of("REPORTDIR=elsewhere zorprint 'reports/#P1' lp"), "Now printing #P1-Named\n<0>");
    EXPECT_EQ(states(), "#P1P ");
}

TEST_F(print_commands, a_failure_leaves_the_report_unprinted_and_the_old_file_whole) {
    // 300 pages of at least 10 characters outgrow the one block, at most 1024 bytes, that ulimit
    // -f 1 allows, so writing fails midway.
    text_report(1, 'B', "Stock", 300);
    const std::string ledger = xml_report(), before = run("cksum reports/*");
    write_file("kept", "as it was\n");
    stand_in("spooler", "exit 3");
    stand_in("pagetext", "echo half > \"$3\"; exit 1");
    // Reading the letter to its end first makes the exit status the failure, and not a broken
    // pipe.
    stand_in("zorsendmail", "cat > /dev/null; exit 1");
    const std::pair<std::string, std::string> cases[] = {
        {"zorprint -p laser", "0 reports printed"},
        {"zorprint '#P1' laser", "Error printing file"},
        {"zorprint -b -m a@b.example", "0 reports mailed"},
        {"zorprint -t " + ledger + " ../kept", "Can't send report '" + ledger + "'\n"},
        {"(ulimit -f 1; zorprint -t '#P1' ../kept)", "Error writing to '../kept'"},
        {"(ulimit -f 1; zorprint '#P1' lp)", "Error writing to print file/device"}};
    for (const auto& [command, message] : cases) {
        const std::string said = status_of(command);
        EXPECT_HOLDS(said, message);
        EXPECT_TRUE(said.ends_with("<255>\n") && said.find("created") == said.npos) << command << said;
    }
    EXPECT_EQ(run("cksum reports/*"), before);
    // The pattern kept* would also show a half-written neighbour of kept, and find a forgotten
    // temporary file.
    EXPECT_EQ(run("cat kept*; find \"$TMPDIR\" -mindepth 1"), "as it was\n");
}

TEST_F(print_commands, reports_become_text_and_html) {
    // Packed as reports are: \x83& is three &, \x85 with \x1a five dashes, and \3 with the newline
    // after it a plus that doesn't end the line. \1 starts underlining with \x81, bold with \x82,
    // and ends both with \x80. The 700 letters are far over the width of 80 and have to stay one
    // line.
    write_file("reports/#P1",
               " R&D <1>\n66,80\n2\n\n\fa \1\x81<b>\1\x82\x83&\1\x80 \x85\x1a\x19\x81\xe9\3\n!\r\n\f" +
                   std::string(700, 'x') + "\n");
    const std::string ledger = xml_report();
    // A relative output name counts from the directory of the reports, so out lands in
    // reports/out.
    EXPECT_EQ(zorprint("-t '#P1' out"), "Now converting #P1 - R&D <1>\nText file 'out' created\n<0>\n");
    EXPECT_EQ(contents("reports/out"), "a <b>&&& -----|\xe9+!\n\n" + std::string(700, 'x') + '\n');
    EXPECT_EQ(zorprint("-t -h -q \"$PWD/reports/#P1\" \"$PWD/out\""), "<0>\n");
    EXPECT_EQ(contents("out"),
              "<HTML>\n<HEAD><TITLE>R&amp;D &lt;1&gt;</TITLE><META HTTP-EQUIV=\"Content-Type\" "
              "CONTENT=\"text/html; charset=iso-8859-1\"></HEAD>\n<BODY><PRE>\n"
              "a <U>&lt;b&gt;</U><B>&amp;&amp;&amp;</B> -----|\xe9+!\n<BR>\n<BR>\n<BR>\n" +
                  std::string(700, 'x') + "\n</PRE></BODY>\n</HTML>\n");
    EXPECT_EQ(zorprint("-t -q " + ledger.substr(0, 5) + " ../out"), "<0>\n");
    EXPECT_EQ(run("tr -s ' \\r\\n' ' ' < out"), "sheet-1 sheet-2 sheet-3 ");
    EXPECT_HOLDS(zorprint("-t -h " + ledger + " ../out"), "HTML file '../out' created\n<0>");
    EXPECT_HOLDS(contents("out"), "sheet-3\n</pre>");

    // No title tells a terminal what to do.
    run("sed -i 's,<title>,&\\x1b]0;,' reports/" + ledger);
    // script runs the line on a pseudo terminal, so the words of the command are joined for its
    // shell. The escape byte in the title must come out as a question mark.
    std::string line;
    for (const std::string& word : command({})) line += word + ' ';
    EXPECT_HOLDS(run("script -qc '" + line + "-t " + ledger + " ../out' /dev/null"), " - ?]0;Ledger");
}

TEST_F(print_commands, a_conversion_destroys_neither_a_report_nor_the_log_of_its_job) {
    text_report(1, ' ', "Stock");
    const std::string ledger = xml_report(), before = run("ln -s 'reports/#P1' alias; cksum reports/*");
    for (const std::string& output : {std::string("'#P1'"), ledger, std::string("../alias")})
        EXPECT_HOLDS(zorprint("-t '#P1' " + output), "exists, Overwriting not allowed\n<255>");
    EXPECT_EQ(run("cksum reports/*"), before);
    // /dev/stdout is the log that the shell has open: start would be lost if the conversion
    // truncated its output.
    EXPECT_EQ(run("{ echo start; zorprint -t -q '#P1' /dev/stdout; echo end; } > log; cat log"),
              "start\nStock 1.1\nend\n");
}

TEST_F(print_commands, a_program_attaches_a_converted_report) {
    text_report(1, ' ', "Stock");
    run("echo ann:1 >> ../lib/zoruser");
    compile("main", R"(FIELD done PIC S9  PROCEDURE main
        SET done = mail_start("Stock")  SET done = mail_attach("#P1", " ", 0, 2, 0)
        SET done = mail_send("ann", 1, 0)
        END-PROCEDURE)");
    run_batch();
    EXPECT_HOLDS(mails(), "Stock 1.1\n");
}

TEST_F(print_commands, mail_goes_once_to_each_recipient) {
    text_report(1, 'B', "Stock", 2);
    text_report(2, ' ', "Debtors");
    run("echo 'ann:1:::Ann Archer' >> ../lib/zoruser; echo bob:1 >> ../lib/zoruser;"
        "printf 'ann\\nbob\\n' > ../diary/Lsales");
    // ann is named and is also in the list sales, but gets one copy. no-such-user is dropped
    // without failing the run, and nobody gets mail though zoruser doesn't have him.
    EXPECT_HOLDS(zorprint("-b -m ann sales no-such-user nobody"),
                 "Mailing to ann - Ann Archer\nMailing to bob\n1 report mailed\n<0>");
    const std::string body = "\nSubject: #P1 - Stock\n\nStock 1.1\nStock 2.1\n";
    EXPECT_EQ(mails(), "To: ann" + body + "To: bob" + body + "To: nobody" + body);
    EXPECT_HOLDS(zorprint("'#P2' -m ann"), "Now mailing #P2-Debtors\n");
    EXPECT_HOLDS(mails(), "To: ann\nSubject: Debtors\n\nDebtors 1.1\n");
}

// The real sender would hand these to the machine's transfer program.
TEST_F(print_commands, outside_addresses_and_names_of_an_address_book_go_to_the_sender_as_they_are) {
    text_report(1, 'B', "Stock");
    stand_in("zorsendmail", "cat > /dev/null; echo \"$*\" >> \"$TALVEN/data/recipients\"");
    write_file("../diary/.internet", "carl:c@far.example:Y\nAnn\tLee:lee@far.example:Y\n");
    write_file("../diary/Lall", "carl\nzoe@far.example\n");
    EXPECT_HOLDS(zorprint("-b -m all 'Ann\tLee' b@far.example"), "1 report mailed\n<0>");
    // The book entry given as an argument is exchanged for its address, but carl, who comes out of
    // the list, is passed on as carl.
    EXPECT_EQ(contents("recipients"), "b@far.example\nlee@far.example\ncarl\nzoe@far.example\n");
}

TEST_F(print_commands, removal_goes_by_state_and_age) {
    const std::string ledger = xml_report();
    for (const int number : {1, 2, 3, 4}) text_report(number, number % 2 ? 'P' : ' ', "Stock");
    write_file("reports/data.xml", "<orders/>\n");
    run("cd reports; touch " + ledger.substr(0, 5) + ".acl; touch -d '9 days ago' '#P1' '#P2' *.xml");
    // Nine days old are #P1, #P2 and the XML report, and of these #P1 alone is printed. The number
    // after -d is the age for printed reports, the one after -a for unprinted ones. So -d 20 -a
    // spares the new #P3 but takes #P2 and the XML report by the default age of -a, and counts
    // .acl, .xml and .xsl as one report.
    const std::pair<const char*, std::string> steps[] = {
        {"-d 10", "0 reports deleted\n<0>\n#P1 #P2 #P3 #P4 acl xml xsl data.xml "},
        {"-dx 8", "1 report deleted\n<0>\n#P2 #P3 #P4 acl xml xsl data.xml "},
        {"-d 20 -a", "2 reports deleted\n<0>\n#P3 #P4 data.xml "},
        {"-d", "1 report deleted\n<0>\n#P4 data.xml "},
        {"-d -a 0", "1 report deleted\n<0>\ndata.xml "}};
    for (const auto& [arguments, result] : steps) {
        const std::string said = zorprint(arguments);
        EXPECT_EQ(said + run("LC_ALL=C ls reports | sed 's/^[0-9]*\\.//' | tr '\\n' ' '"), result)
            << arguments;
    }
    run("rm reports/*");
    EXPECT_EQ(zorprint("-d") + zorprint("-p"),
              "No reports found for user\n<0>\nNo reports found for user\n<0>\n");
}

TEST_F(print_commands, a_report_that_cannot_be_removed_is_a_failure) {
    if (!has_other_users()) GTEST_SKIP() << "needs the super-user";
    text_report(1, 'P', "Stock");
    // Owning a file isn't enough to remove it: that needs write permission in the directory, which
    // 555 withholds.
    run("chown nobody 'reports/#P1'; chmod 555 reports");
    EXPECT_EQ(zorprint("-d", "nobody"), "0 reports deleted\nCan't remove report\n<255>\n");
}

TEST_F(print_commands, a_writer_of_the_forms_holds_nobody_up) {
    text_report(1, ' ', "Stock");
    // The length 4 is needed because the literal begins with a zero byte, where a plain C string
    // ends.
    write_file("../lib/forms.lok", std::string("\0\0\0\1", 4) + std::string(28, '\0'));
    zorprint("-p lp");
    EXPECT_EQ(states(), "#P1P ");
}

TEST_F(print_commands, a_run_counts_the_reports_that_somebody_keeps_locked) {
    text_report(1, ' ', "Stock");
    text_report(2, ' ', "Debtors");
    const file_descriptor kept(directory / "reports/#P1", O_RDWR);
    // On Linux flock and lockf locks don't see each other, so both are taken, and the manager
    // meets one whichever kind it tries. A single | makes both calls and gives 0 when both
    // succeed.
    ASSERT_EQ(flock(kept.get(), LOCK_EX) | lockf(kept.get(), F_LOCK, 0), 0);
    EXPECT_HOLDS(zorprint("-p lp"),
                 "1 report printed\n1 report/s in use by somebody else were not printed\n");
}

TEST_F(print_commands, a_lower_level_gets_only_what_lists_him) {
    if (!has_other_users()) GTEST_SKIP() << "needs the super-user";
    text_report(1, 'P', "Wages");
    run("chown daemon 'reports/#P1'; echo kept > out; chmod 666 out");
    for (const char* arguments : {"-t '#P1' ../out", "'#P1' lp", "'#P1' -m nobody"})
        EXPECT_EQ(zorprint(arguments, "nobody"),
                  "Sorry, report generated by a user with a higher security level\n<255>\n");
    EXPECT_EQ(zorprint("-d -a 0", "nobody"),
              "0 reports deleted\n1 report/s that you did not own were not deleted\n<0>\n");
    EXPECT_EQ(run("cat out paper mail/*"), "kept\n");
    for (const auto& [list, status] : {std::pair("nobod,nobodys", "<255>\n"), {"Jones, NoBody", "<0>\n"}}) {
        // Both lists have 13 characters, so the access line keeps its length. A name that is
        // shorter or longer than the user's doesn't count, while upper case and the blank after
        // the comma don't matter.
        run(std::string("sed -i '5s/^.\\{13\\}/") + list + "/' 'reports/#P1'");
        EXPECT_EQ(zorprint("-t -q '#P1' ../out", "nobody"), status);
    }
}

TEST_F(print_commands, a_strangers_link_makes_no_report_of_a_private_file) {
    if (geteuid() != 0) GTEST_SKIP() << "needs the super-user";
    text_report(1, ' ', "Private");
    // chown -h changes the link and not the file behind it. The owner of the link decides: with
    // nobody it is refused, with root the same link is printed.
    run("mv 'reports/#P1' private; ln -s ../private 'reports/#P1'; chown -h nobody 'reports/#P1'");
    EXPECT_HOLDS(zorprint("-p"), "0 reports printed");
    EXPECT_HOLDS(zorprint("'#P1' lp"), "Insufficient privileges to access the file '#P1'\n<255>");
    EXPECT_EQ(run("cat paper") + states(), "#P1 ");
    run("chown -h root 'reports/#P1'");
    EXPECT_HOLDS(zorprint("-p"), "1 report printed\n<0>");
}
