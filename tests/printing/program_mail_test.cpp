// The mail functions of programs, mostly with scripts for the mail sender and the print manager.
#include "tests/printing/site.h"

namespace {

// Calls the mail functions from small compiled programs and checks their results, the message that
// goes out and the files that are left. In mail, scripts take the place of the sender and the
// print manager and note what they were given in sent and converted; results() runs the calls, and
// sent() and files() are read afterwards. sent() removes its file, so it can be asked once for a
// message. delivered_mail keeps the real programs and looks into the mailbox clerk instead.
struct mail : site {
    mail() {
        // An argument that is a link is noted as the file it leads to, without its directory. The
        // noise at the end must not reach the program's own output, where it would spoil the
        // results.
        stand_in(
            "zorsendmail",
            R"(for word; do word=$(readlink -- "$word" || printf %s "$word"); echo "[${word##*/}]"; done > sent
                                cat >> sent; echo noise)");
        // The last argument is the file to be made. The random eight characters of temporary names
        // become a star, so that the expected text can be fixed.
        stand_in("zorprint",
                 R"(for last; do :; done; echo "$*" | sed 's|/[^ ]*/||g; s| [A-Z0-5]\{8\}\.| *.|' >> converted
                                echo '<pre>the report</pre>' > "$last")");
        run("echo 1 > reports/#P00001; echo 2 > reports/00002.xml; echo 3 > reports/00002.xsl; echo a note > "
            "note");
    }
    // The results of the calls, as one word.
    std::string results(const std::vector<std::string>& calls) {
        std::string source = "FIELD got PIC 9 OCCURS 20 PROCEDURE main\n", shown = "MESSAGE";
        for (std::size_t at = 1; at <= calls.size(); ++at) {
            source += "SET got[" + std::to_string(at) + "] = " + calls[at - 1] + '\n';
            shown += " str(got[" + std::to_string(at) + "])";
        }
        compile("main", source + shown + " END-PROCEDURE");
        return run("zorspl -b 0 main | tr -d ' \\n'");
    }
    std::string sent() const { return run("sed 's/^\\[[A-Z0-5]\\{8\\}\\./[*./' sent; rm sent"); }
    // The search in TMPDIR shows temporary files that were left behind, so a list without them
    // also proves that they are gone.
    std::string files() const { return run("echo reports/* note*; find $TMPDIR -type f"); }
    const std::string all_files = "reports/#P00001 reports/00002.xml reports/00002.xsl note\n";
};

// With the real mail programs, and the mailboxes in the data directory.
struct delivered_mail : site {
    delivered_mail() { run("echo clerk >> ../lib/zoruser"); }
    std::string run_main() const { return run("MAIL=$PWD/root zorspl -b main"); }
    std::string received() const { return run("sed -n '/^Subject/,$p' clerk"); }
};

}  // namespace

TEST_F(mail, a_message_reaches_the_sender_with_its_files) {
    // The first call gives 0 because no message has been started yet.
    EXPECT_EQ(results({R"(mail_add_line("early"))", R"(mail_start("Subject: Sales  "))",
                       R"(mail_add_line(" one  "))", R"(mail_add_line(" "))",
                       R"(mail_attach("note", " ", 1, 0, 1))", R"(mail_attach("00002.xml", " ", 1, 1, 1))",
                       R"(mail_attach("#P00001", "sales", 0, 2, 0))",
                       R"(mail_attach("#P00001", " ", 0, 0, 0))", R"(mail_send("ann bob@a-b ", 0, 1))"}),
              "011111111");
    EXPECT_EQ(sent(),
              "[-g]\n[-b]\n[*.html]\n[-n]\n[*.html]\n[-a]\n[*.txt]\n[-n]\n[sales.txt]\n[-a]\n[#P00001]\n[-n]"
              "\n[#P00001]\n["
              "ann bob@a-b]\n"
              "Subject: Sales\n one\n\na note\nthe report\n");
    EXPECT_EQ(run("sed 's/ -i[0-9]* [0-9]*//' converted"), "-t -h -q 00002.xml *.html\n-t -q #P00001 *.txt\n");
    // The last argument of mail_attach decides whether a file goes once it is sent: note and
    // 00002.xml had 1, #P00001 had 0 both times. The star in note* stays because no file fits it
    // any more.
    EXPECT_EQ(files(), "reports/#P00001 note*\n");
}

TEST_F(mail, what_cant_be_attached_is_neither_sent_nor_removed) {
    stand_in("zorprint", "for last; do :; done; echo half > \"$last\"; exit 1");
    // The three attachments fail, the last because the conversion ends with 1 after writing half.
    // A bad address gives 0 but keeps the message, so the blank one can still send it, to the user
    // himself. Then there is none left for ann.
    EXPECT_EQ(
        results({R"(mail_start(" "))", R"(mail_attach(" ", " ", 0, 0, 1))",
                 R"(mail_attach("none.xml", " ", 0, 0, 1))", R"(mail_attach("00002.xml", " ", 0, 1, 1))",
                 R"(mail_send("ann,-x", 0, 0))", R"(mail_send(" ", 1, 0))", R"(mail_send("ann", 1, 0))"}),
        "1000010");
    EXPECT_EQ(sent(), run("echo \"[$(id -un)]\"; echo"));
    EXPECT_EQ(files(), all_files);
}

TEST_F(mail, a_sender_that_fails_costs_no_report) {
    // This is more than a pipe holds, so the sender that exits with 0 without reading is noticed
    // too, by the write that fails.
    run("head -c 1000000 /dev/zero > note");
    for (const char* sender : {"cat > /dev/null; exit 1", "exit 0"}) {
        stand_in("zorsendmail", sender);
        EXPECT_EQ(results({R"(mail_start(" "))", R"(mail_attach("note", " ", 1, 0, 1))",
                           R"(mail_attach("00002.xml", " ", 0, 1, 1))", R"(mail_send("ann", 1, 0))"}),
                  "1110");
        EXPECT_EQ(files(), all_files);
    }
}

TEST_F(mail, a_report_that_is_still_open_goes_with_all_its_lines) {
    // The script looks into the report while the message is being sent, so the line has to be in
    // the file by then and not in the program's buffer.
    stand_in("zorsendmail", "cat > /dev/null; tail -1 reports/\\#P* > sent");
    run("rm reports/*");
    compile("main", R"(PROCEDURE main REPORT NO-XML NO-MESSAGE PRINT "due"
                       MESSAGE str(mail_start(" ")) str(mail_send("ann", 1, 0)) END-PROCEDURE)");
    EXPECT_EQ(run_batch(), "11\n");
    EXPECT_EQ(sent(), "\fdue\n");
}

TEST_F(delivered_mail, a_child_program_has_a_message_of_its_own) {
    // mail_add_line gives 0 in the child although the parent has started a message, and the
    // child's own start must not change the parent's subject.
    compile("child",
            R"(PROCEDURE main MESSAGE str(mail_add_line("child")) str(mail_start("child")) END-PROCEDURE)");
    compile("main", R"(PROCEDURE main MESSAGE str(mail_start("parent")) CALL "child"
                       MESSAGE str(mail_send("clerk", 1, 0)) END-PROCEDURE)");
    EXPECT_EQ(run_main(), "1\n01\n1\n");
    EXPECT_EQ(received(), "Subject: parent\nStatus: N\n\n");
}

TEST_F(delivered_mail, is_read_line_by_line) {
    write_file("root", "From bob Mon Mar  1 09:00:00 2021\nSubject: Hi\nStatus: N\n\none  \r\n\nthree\n");
    // The Status line is left out, and blanks and the carriage return at a line's end are cut.
    // find prints nothing, so no temporary file lies about while the mailbox is open. Past the end
    // a line is empty.
    compile("main", R"(PROCEDURE main
        MESSAGE str(mail_logon("nobody-here", " ")) str(mail_logon(" ", " ")) str(mail_at_end()) str(mail_read(1))
        WHILE NOT mail_at_end() MESSAGE "<" mail_read_line() ">" END-WHILE
        COMMAND "find" PARAMETERS "../tmp" "-type" "f"
        MESSAGE "<" mail_read_line() ">" str(mail_read(1)) str(mail_logoff())
        END-PROCEDURE)");
    EXPECT_EQ(run_main(),
              "0111\n<From bob Mon Mar  1 09:00:00 2021>\n<Subject: Hi>\n<>\n<one>\n<>\n<three>\n<>00\n");
}
