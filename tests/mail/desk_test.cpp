// The desk's panes, its reader and its commands.
#include <gtest/gtest.h>

#include <csignal>

#include "tests/mail/mail_site.h"

using namespace keys;
using testing::IsNotSubstring;
using testing::IsSubstring;

namespace {

struct desk : testing::Test {
    mail_site site;

    // The texts tell the tests which message is open. Stock and Audit speak of crates and Lunch
    // doesn't, which the search relies on.
    void three_messages() {
        site.deliver("ann", "bob", "Lunch", "At one?\n");
        site.deliver("ann", "carl", "Stock", "Twelve crates left.\n");
        site.deliver("ann", "bob", "Audit", "Count the crates.\n");
    }
    void set_defaults(const std::string& lines) {
        store(site.home("ann") / ".talven", "[zormail]\n" + lines);
    }
    std::string inbox() { return file_text(site.mailbox("ann")); }
    std::string folder(const std::string& name) { return file_text(site.folder("ann", name)); }
    // Gives the subjects in the file's order, such as "Lunch;Stock;". The pattern has 10
    // characters, so at then stands on the subject's first letter. As it begins with a newline, a
    // subject on the very first line isn't counted, whereas a body line that begins with "Subject:
    // " is.
    static std::string subjects(const std::string& file) {
        std::string list;
        for (std::size_t at = 0; (at = file.find("\nSubject: ", at)) != file.npos;) {
            at += 10;
            list += file.substr(at, file.find('\n', at) - at) + ';';
        }
        return list;
    }
    // Waits for the main menu, as cancel would otherwise close just a form or a message. Besides
    // ending with status 0, the desk must have turned the terminal's echo on again.
    static void leave(user_terminal& user) {
        user.wait_for("Appointments");
        user.type(cancel);
        EXPECT_EQ(user.wait_for_end(), 0);
        EXPECT_TRUE(user.echoes());
    }
};

}  // namespace

TEST_F(desk, what_was_read_is_filed_and_the_rest_stays_unread) {
    std::string lines;
    for (int n = 1; n <= 30; n++) lines += "line " + std::to_string(n) + ".\n";
    site.deliver("ann", "carl", "Long", lines);
    three_messages();
    mail_desk ann(site, "ann");
    ann.wait_for("Subject(s) - 4    Total -    1KB");
    EXPECT_EQ(ann.line(3), "◆Inbox          │◆Mar 1 09:00 carl        1KB Long");
    EXPECT_TRUE(ann.at(4, 20).reverse);

    ann.press(enter, "line 13.");
    ann.press("n", "*** End of Message ***");
    ann.press(f1, "line 1.");
    ann.press(up, "At start");
    ann.press(down, "line 14.");
    ann.press("n", "*** End of Message ***");
    // Lunch is opened here but left by cancel. It doesn't count as read, so it stays in the inbox
    // without a status of R, and Long alone is filed.
    ann.press("n", "At one?");
    ann.press(cancel, "Subject(s) - 3 ");
    leave(ann);
    EXPECT_EQ(subjects(inbox()), "Lunch;Stock;Audit;");
    EXPECT_PRED_FORMAT2(IsNotSubstring, "Status: R", inbox());
    EXPECT_EQ(subjects(folder("Read_Mail")), "Long;");
}

TEST_F(desk, a_narrow_terminal_shows_the_left_part_of_each_line) {
    site.deliver("ann", "bob", "Something that is too long for it", std::string(70, 'x') + "\n");
    user_terminal ann(site, "ann", {"zormail"}, {.cols = 60});
    ann.wait_for("Subject(s) - 1");
    // Exactly 60 characters: the rest of the subject is cut off and not continued on the next
    // line. The menu below ends in the middle of Appointments, so this test can't use leave(),
    // which waits for that word.
    EXPECT_EQ(ann.line(3), "◆Inbox          │◆Mar 1 09:00 bob         1KB Something that");
    EXPECT_EQ(ann.line(21), "Read Send New Move Copy Delete Forward Print Edit Tag Appoin");
    EXPECT_EQ(ann.line(22), "");
    ann.press("r", "End of Message");
    EXPECT_EQ(ann.line(7), std::string(60, 'x'));
    EXPECT_EQ(ann.line(8), "*** End of Message ***");
    ann.press(cancel, "Subject(s) - 1");
    ann.type(cancel);
    EXPECT_EQ(ann.wait_for_end(), 0);
}

TEST_F(desk, a_deletion_that_cannot_be_written_is_not_reported_as_done) {
    three_messages();
    mail_desk ann(site, "ann");
    ann.wait_for("Subject(s) - 3 ");
    // The desk has read the mailbox by now. The file moves and a link takes its place, so that
    // rewriting fails; inbox() follows the link and still finds the messages.
    std::filesystem::rename(site.mailbox("ann"), site.home("ann") / "moved");
    std::filesystem::create_symlink(site.home("ann") / "moved",
                                    site.mailbox("ann"));  // never written through
    ann.press(right + "d", "Continue anyway");
    ann.press("y", "Can't re-write");
    ann.close(enter, "Can't re-write");
    leave(ann);
    // This looks through what was sent to the terminal, so even a notice that was soon painted
    // over would be found.
    EXPECT_PRED_FORMAT2(IsNotSubstring, "deleted", ann.bytes());
    EXPECT_EQ(subjects(inbox()), "Lunch;Stock;Audit;");
}

TEST_F(desk, the_reader_steps_over_what_it_has_deleted) {
    set_defaults("Read Mail=\n");
    three_messages();
    user_terminal ann(site, "ann", {"zormail", "-r"});
    ann.wait_for("At one?");
    ann.press("b", "Start of Subjects");
    ann.press("u", "Twelve crates");
    ann.press("d", "Delete this subject");
    ann.press("y", "Count the crates");
    // Back from Audit leads to Lunch, and forwards to Audit again: Stock, which lay between them,
    // is stepped over. The last u finds no further message and returns to the desk.
    ann.press("b", "At one?");
    ann.press("u", "Count the crates");
    ann.type("u");
    leave(ann);
    EXPECT_EQ(subjects(inbox()), "Lunch;Audit;");
    EXPECT_PRED_FORMAT2(IsNotSubstring, "Status: N", inbox());
}

TEST_F(desk, subjects_are_tagged_moved_copied_edited_and_printed) {
    three_messages();
    mail_desk ann(site, "ann");
    ann.press("n", "Create a new folder or subject");
    ann.press("f", "Folder Name :");
    ann.press("Firm\r", "Accept the current");
    ann.close(enter, "Folder Name");
    ann.press("t", "Tags will only apply");
    // Lunch and Audit get a tag and Stock between them doesn't. The move has to take both at once
    // and nothing else.
    ann.press(right + down + "tm", "<RETURN> to select folder");
    ann.press("f\r", "Mail moved to Firm folder");
    EXPECT_EQ(subjects(inbox()), "Stock;");
    ann.press("c", "<RETURN> to select folder");
    ann.press("g\r", "Mail copied to general folder");

    ann.press("g", "Type in name");
    ann.press("f\r", "Subject(s) - 2 ");
    ann.press("e", "Press Home/Cancel to send.");
    ann.press("Late. " + cancel, "Note edited");
    ann.press("p", "Spool file");
    ann.press("n", "Create a new folder or subject");
    ann.press(enter, "Press Home/Cancel to send.");
    ann.press("Memo\rOrder more." + cancel, "Note entered");
    leave(ann);

    EXPECT_EQ(subjects(inbox()), "Stock;");
    EXPECT_EQ(subjects(folder("general")), "Stock;");
    EXPECT_EQ(subjects(folder("Firm")), "Lunch;Audit;Memo;");
    EXPECT_PRED_FORMAT2(IsSubstring, "Status: R\n\nLate. At one?\n\f\n", folder("Firm"));
    // Memo was written straight into the folder and has no Status line, unlike the edited Lunch:
    // its text follows the subject after one empty line.
    EXPECT_PRED_FORMAT2(IsSubstring, "Subject: Memo\n\nOrder more.\n", folder("Firm"));
    EXPECT_PRED_FORMAT2(IsSubstring, "Late. At one?", site.run("cat '#P'*"));
    // The quotes are needed since # would start a comment in the shell. Mode 600 lets only the
    // owner read what was printed.
    EXPECT_EQ(site.run("stat -c %a '#P'*"), "600\n");
}

TEST_F(desk, the_defaults_hold_in_the_next_session) {
    three_messages();
    {
        // The first session has to end before the second starts, so what holds there comes from
        // the file.
        mail_desk ann(site, "ann");
        ann.press("x", "Extra Options");
        ann.press("d", "Expand Text");
        ann.press("c", "copy of mail read");
        // Two returns leave the first two fields as they are; the third is the folder for deleted
        // mail. In the same way the d below comes to the sort order, for descending.
        ann.press("\r\rBin\r", "Folder 'Bin' does not exist");
        ann.press("y", "preferred editor");
        ann.press("\r\rd\r\r", "the current values");
        ann.close("a", "Expand Text");
        ann.wait_for("Extra Options");
        ann.close(cancel, "Extra Options");
        leave(ann);
    }
    mail_desk ann(site, "ann");
    ann.press(right + "d", "This subject has not been read");
    ann.press("y", "Mail moved to Bin folder");
    // In the left pane d means the folder and no longer the subject. Emptying it sends the other
    // two mails to Bin as well, so that Bin holds three.
    ann.press(left + "d", "Delete the Inbox folder or empty it ?");
    ann.press("e", "Unread mail exists");
    ann.press("y", "Mail emptied");
    ann.press(down + down, "Subject(s) - 3 ");
    ann.wait_for("◆Mar 1 09:02 bob         1KB Audit");  // the newest first
    ann.press("d", "Delete the Bin folder");
    ann.press("d", "WARNING: 'Bin' is your deleted-mail folder");
    ann.press("y", "Folder deleted");
    leave(ann);
    EXPECT_EQ(inbox(), "");
    // The setting goes with the folder, or later deletions would be sent to a folder that is gone.
    EXPECT_PRED_FORMAT2(IsSubstring, "Deleted Mail=\n", file_text(site.home("ann") / ".talven"));
}

TEST_F(desk, nothing_is_deleted_that_could_not_be_filed) {
    three_messages();
    set_defaults("Deleted Mail=Bin\n");
    // A directory of that name makes it impossible to write the folder.
    std::filesystem::create_directory(site.folder("ann", "Bin"));
    const std::string before = inbox();
    mail_desk ann(site, "ann");
    ann.press(right + "d", "Continue anyway");
    ann.press("y", "Unable to move subject to  'Bin' folder");
    ann.close(enter, "Unable to move");
    leave(ann);
    EXPECT_EQ(inbox(), before);
}

TEST_F(desk, found_subjects_are_found_again_after_reading_has_moved_them) {
    three_messages();
    // The stored subject is an encoded word in which =64 is a d, so it shows as Old. The capitals
    // of CRATES must not keep the search from finding it.
    store(site.folder("ann", "general"),
          "\f\nFrom ann Mon Feb  1 08:00:00 2021\nSubject: =?utf-8?q?Ol=64?=\n\nNo CRATES yet.\n");
    mail_desk ann(site, "ann");
    ann.press("x", "Extra Options");
    ann.press("f", "Text to search for");
    ann.press("crates\r\r\r\r\r\r", "Accept the current");
    ann.press(enter, "general        Feb1  08:00 ann      Old");
    ann.press(enter, "Twelve crates");
    ann.press("u", "Count the crates");
    ann.press("u", "No CRATES yet");
    ann.press("b", "Count the crates");  // in the read-mail folder by now
    ann.press("d", "Delete this subject");
    ann.press("y", "No CRATES yet");
    ann.press(cancel, "Search for 'crates'");
    ann.close(cancel, "Search for 'crates'");
    ann.wait_for("Extra Options");
    ann.close(cancel, "Extra Options");
    leave(ann);
    EXPECT_EQ(subjects(inbox()), "Lunch;");
    // Reading moved Stock and Audit here, and Audit was then deleted from its new place. Old was
    // read too but stays in general, and its subject keeps its encoding.
    EXPECT_EQ(subjects(folder("Read_Mail")), "Stock;");
    EXPECT_EQ(subjects(folder("general")), "=?utf-8?q?Ol=64?=;");
}

TEST_F(desk, mail_that_arrives_during_reading_is_announced_afterwards) {
    three_messages();
    mail_desk ann(site, "ann");
    ann.press("r", "At one?");
    site.run_as("bob", "echo Late | zormail ann");
    ann.press(cancel, "New mail received");
    ann.wait_for("1KB Late");
}

TEST_F(desk, the_diary_and_the_pc_get_what_they_expect) {
    // The control character \24 ends a transfer to the PC. One within the text would end it early,
    // so it is left out there and Dentist arrives in one piece.
    site.deliver("ann", "diary", "Diary entry for Sunday March 14 2004", "Dent\24ist\n");
    mail_desk ann(site, "ann");
    ann.press("a", "This installation has no diary program");
    ann.press("x", "Extra Options");
    ann.press("z", "ZORTERM does not support");
    ann.press("y", "PC File");
    ann.press("all.txt\r", "Accept the current");
    ann.press(enter, "Update subject(s) at a 'read' status");
    EXPECT_PRED_FORMAT2(IsSubstring, "\33dPall.txt\rFrom diary Mon", ann.bytes());
    EXPECT_PRED_FORMAT2(IsSubstring, "Dentist\r\n\24", ann.bytes()) << "only the end ends it";

    // ../bin is a link. A directory takes its place, with a copy of zormail and a zordiary that
    // prints its arguments and then waits for a line, so that the output stays on the screen.
    site.run(
        "bin=$(readlink ../bin); rm ../bin; mkdir ../bin; cp $bin/zormail ../bin;"
        "printf '#!/bin/sh\\necho diary $*; read x' > ../bin/zordiary; chmod +x ../bin/zordiary");
    ann.close("n", "Update subject");
    ann.wait_for("Extra Options");
    ann.close(cancel, "Extra Options");
    // The date comes from the message's subject: March 14 2004 becomes 14/3/2004.
    ann.press("a", "diary -d 14/3/2004");
}

TEST_F(desk, a_program_s_user_reads_his_mail_with_f12) {
    three_messages();
    site.compile("main", R"(FIELD buyer PIC X(10)
        PROCEDURE main DISPLAY "Customer:" @ 3,1 ACCEPT buyer @ 3,12 DISPLAY "Hello" @ 5,1 DISPLAY buyer @ 5,7 PAUSE
        END-PROCEDURE)");
    user_terminal ann(site, "ann", {"zorspl", "main"});
    ann.wait_for("Customer:");
    ann.press(f12, "At one?");
    ann.press(cancel, "Appointments");
    // The second cancel ends the desk, and the program goes on at the field where F12 was pressed,
    // which then takes Smith.
    ann.press(cancel, "Customer:");
    ann.press("Smith\r", "Hello Smith");
}

TEST_F(desk, a_signal_ends_it_with_the_terminal_restored) {
    three_messages();
    const std::string before = inbox();
    mail_desk ann(site, "ann");
    ann.press("s", "Send mail to");
    kill(ann.process(), SIGINT);
    EXPECT_EQ(ann.wait_for_end(), SIGINT);
    EXPECT_TRUE(ann.echoes());
    EXPECT_EQ(inbox(), before);
}

TEST_F(desk, a_hang_up_keeps_what_was_edited) {
    set_defaults("Read Mail=\n");
    three_messages();
    mail_desk ann(site, "ann");
    ann.press(right + "e", "Press Home/Cancel to send.");
    ann.press("Late. " + cancel, "Note edited");
    // Nobody leaves the desk by cancel here, so the hang-up itself has to bring the edited text
    // into the file.
    kill(ann.process(), SIGHUP);
    EXPECT_EQ(ann.wait_for_end(), SIGHUP);
    EXPECT_PRED_FORMAT2(IsSubstring, "Subject: Lunch\nStatus: R\n\nLate. At one?\n", inbox());
    EXPECT_EQ(subjects(inbox()), "Lunch;Stock;Audit;");
}

TEST_F(desk, the_command_line_is_checked) {
    site.deliver("bob", "ann", "Lunch", "At one?\n");
    // The status follows the output, as echo $? is added to each command. The order matters: -e
    // gives 1 while ann has no mail, and the last case then delivers some. There head prints the
    // 10 characters "From dora " without a newline, so the 0 stands right behind them. As a
    // receiver dora is refused, as a sender she isn't.
    const std::pair<std::string, std::string> cases[] = {
        {"zormail -g", "Usage: zormail -g name [name]\n255\n"},
        {"zormail -f", "No file name specified\n255\n"},
        {"zormail -f /", "'/' is a directory\n255\n"},
        {"zormail -h", "Usage: zormail -h [-x] receiver_name\n255\n"},
        {"zormail -h dora", "User 'dora' is not found\n255\n"},
        {"zormail -S dora", "Usage: zormail -S [-x] sender_name receiver_name\n255\n"},
        {"zormail -pbox", "Zormail - Error 2 starting zoredi\n1\n"},
        {"zormail -? 2>&1 | sed -n 2p", "       zormail [-?]\n0\n"},
        {"zormail -e", "1\n"},
        {"echo Hi | zormail -S dora ann; zormail -e && head -c 10 $MAIL", "From dora 0\n"},
    };
    for (const auto& [command, output] : cases) EXPECT_EQ(site.run_as("ann", command + "; echo $?"), output);
}
