// Writing, answering and forwarding at the desk. Python's mail modules write and read the MIME messages.
#include <gtest/gtest.h>

#include "tests/mail/mail_site.h"

using namespace keys;
using testing::IsNotSubstring;
using testing::IsSubstring;

namespace {

// GoogleTest makes a new fixture for each test, so every test has a site of its own. Python checks
// the mailboxes, so that the desk's reader needn't vouch for its writer.
struct desk_sending : testing::Test {
    mail_site site;

    // An empty command suits a desk started with -s, which asks for the receiver already. The last
    // return takes the host that is offered. Nothing is awaited after it, so the caller must wait
    // for the next screen.
    static void address(user_terminal& user, const std::string& command, const std::string& name) {
        user.press(command, "Send mail to");
        user.press(name + enter, "Host machine");
        user.type(enter);
    }
    // The wait comes first, since the keys would otherwise reach whatever is still open. In a new
    // mail the text up to the first return is the subject; in an answer or a forward it goes
    // straight into the body.
    static void write(user_terminal& user, const std::string& text) {
        user.wait_for("Press Home/Cancel to send.");
        user.press(text + cancel, "copy-to-Folders");
    }
    std::string python(const std::string& program) {
        site.write_file("check.py", "import email, email.message, email.policy, mailbox, os\n" + program);
        return site.run("python3 check.py");
    }
    // A line for each part of the user's messages: its type, its file's name and whether that file is its
    // equal.
    std::string parts_for(const std::string& user) {
        // walk() enters nested parts in order and the containers are left out, so the list is flat
        // and covers all messages of the mailbox. A file must match to the byte once its encoding
        // is undone, while plain text loses the blanks and newlines at its ends. A named part
        // without a file in the site's directory makes the program fail.
        return python("for message in mailbox.mbox('" + site.mailbox(user).string() + R"('):
    for part in message.walk():
        if part.is_multipart(): continue
        name, content = part.get_filename(), part.get_payload(decode=True)
        print(part.get_content_type(), *([name, content == open(name, 'rb').read()] if name else [content.decode().strip()]))
)");
    }
    // x.bin holds all 256 byte values three times. list.txt has what text handling tends to
    // change: an empty first line, blanks at a line's end, lines that look like headers and one of
    // 6 + 150 = 156 characters.
    void files() {
        python(R"(open('x.bin', 'wb').write(bytes(range(256)) * 3)
open('list.txt', 'w').write('\nTotal: 5  \n\nNote: ' + 'long ' * 30 + '\nend\n')
)");
    }
    // An alternative of plain text and HTML comes first, then the two files. Their names stand in
    // Content-Type and not as a filename in Content-Disposition, so a reader has to look there
    // too.
    void foreign_message_for_ann() {
        files();
        python(R"(message = email.message.EmailMessage(email.policy.default.clone(max_line_length=500))
message['From'], message['Subject'] = 'Bob <bob>', 'Figures'
message.set_content('See the files.')
message.add_alternative('<p>See the files.</p>', subtype='html')
message.add_attachment(open('x.bin', 'rb').read(), 'application', 'octet-stream', params={'name': 'x.bin'})
message.add_attachment(open('list.txt').read(), cte='7bit', params={'name': 'list.txt'})
mailbox.mbox(')" +
               site.mailbox("ann").string() + "').add(message.as_bytes())\n");
    }
};

}  // namespace

TEST_F(desk_sending, registered_mail_reaches_everybody_and_is_acknowledged_once) {
    files();
    store(site.notes("ann") / "Lteam", "ann\n");
    store(site.folder("ann", "Sent"), "");
    store(site.home("ann") / ".talven", "[zormail]\nSent Mail=Sent\n");
    mail_desk ann(site, "ann");
    ann.press("s", "Send mail to");
    ann.press(f2, "TALVEN user names");
    ann.type(down + enter + enter + enter + cancel);
    // These are 75 characters. " Thursday" would take the line to 84, so the editor breaks there
    // and the blank becomes a newline, as parts expects.
    const std::string words = "The quarter's figures are attached; please check them before the meeting on";
    write(ann, "Figures\r" + words + " Thursday morning.");
    ann.press("a", "Include Attachments");
    ann.press("a", "F2 to browse");
    ann.press(f2, "File System Browser");
    ann.press(down + down + down + enter, "A description of the file");
    ann.press(enter, "F2 to browse");
    ann.close(cancel, "F2 to browse");
    ann.close(cancel, "Include Attachments");
    ann.press("r", "Appointments");
    ann.wait_for("Subject(s) - 1 ");
    const std::string parts =
        "text/plain " + words + "\nThursday morning.\napplication/octet-stream x.bin True\n";
    EXPECT_EQ(parts_for("bob"), parts);
    EXPECT_PRED_FORMAT2(IsSubstring, "\nTo: ann, bob, carl\nSubject: Figures\n",
                        file_text(site.folder("ann", "Sent")));
    EXPECT_PRED_FORMAT2(IsNotSubstring, "Status:", file_text(site.folder("ann", "Sent")));

    mail_desk bob(site, "bob");
    bob.press("r", "Thursday morning.");
    bob.press("r", "Header");
    // The receipt reaches ann as soon as bob has opened the mail; he hasn't even answered the
    // question about the header.
    ann.wait_for("Mail received/read");
    ann.wait_for("New mail received");
    bob.type("y");
    write(bob, "Done.");
    bob.press("s", "N-Subj");
    address(bob, "f", "carl");
    bob.wait_for("Include original message header");
    bob.type("n");
    write(bob, "");
    bob.press("s", "N-Subj");
    ann.wait_for("Re: Figures");
    EXPECT_EQ(site.run_as("ann", "grep -c 'Mail received/read' $MAIL"), "1\n");
    EXPECT_PRED_FORMAT2(IsSubstring, "Status: N\n\nDone.\n", file_text(site.mailbox("ann")));
    EXPECT_PRED_FORMAT2(IsSubstring, "\n>Thursday morning.\n", file_text(site.mailbox("ann")));
    // carl has the original and then bob's forward. Sent without a remark and without the header,
    // the forward has the very parts of the original.
    EXPECT_EQ(parts_for("carl"), parts + parts);
}

TEST_F(desk_sending, a_foreign_message_is_read_and_its_files_extracted) {
    foreign_message_for_ann();
    mail_desk ann(site, "ann");
    ann.press("r", "See the files.");
    ann.press("x", "Email Address");
    ann.press("a", "Extract Attachments");
    ann.press("e", "Attachments processed");
    ann.type(enter);
    ann.wait_for("Appointments");
    for (const char* name : {"x.bin", "list.txt"})
        EXPECT_EQ(file_text(site.home("ann") / name), file_text(site.directory / name));
    // By which programs know that it isn't ann's own work.
    EXPECT_EQ(site.run("python3 -c \"import os; print(os.listxattr('" +
                       (site.home("ann") / "x.bin").string() + "'))\""),
              "['user.xdg.origin.email.from']\n");
}

TEST_F(desk_sending, a_forward_keeps_every_part_and_gains_a_remark_and_a_file) {
    foreign_message_for_ann();
    site.write_file("more.txt", "More.\n");
    mail_desk ann(site, "ann");
    address(ann, "f", "carl");
    ann.wait_for("Include original message header");
    ann.type("y");
    write(ann, "For you.");
    ann.press("a", "Include Attachments");
    ann.press("amore.txt\r", "A description of the file");
    ann.press(enter, "F2 to browse");
    ann.close(cancel, "F2 to browse");
    ann.close(cancel, "Include Attachments");
    ann.press("s", "Appointments");
    // The remark comes first, then the old parts in their order, then the new file. ann's mailbox
    // is read only now, so it must still hold the message after the forwarding.
    EXPECT_EQ(parts_for("carl"), "text/plain For you.\n" + parts_for("ann") + "text/plain more.txt True\n");
}

TEST_F(desk_sending, an_edited_message_keeps_its_letters_whatever_its_code) {
    const std::string head =
        "From bob Mon Mar  1 09:00:00 2021\nSubject: Soup\nMime-Version: 1.0\nContent-Type: text/plain; "
        "charset=";
    // before and after both continue head. In the first case the three KOI8-R bytes are Суп. The é
    // typed in front doesn't exist in that code, so the text has to become UTF-8 and the charset
    // with it. The second is UTF-8 from the start and keeps its charset.
    const struct {
        char mode;
        std::string before, after;
    } cases[] = {{'M', "koi8-r\n\n\xf3\xd5\xd0\n", "utf-8\nStatus: R\n\né Суп\n"},
                 {'S', "utf-8\n\nSoup\n", "utf-8\nStatus: R\n\né Soup\n"}};
    for (const auto& [mode, before, after] : cases) {
        // With bs=1 seek counts bytes, and notrunc keeps the rest of the file, so just one byte
        // changes. The desk is started after that.
        site.run("printf " + std::string(1, mode) +
                 " | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
        store(site.mailbox("ann"), head + before);
        store(site.folder("ann", "Read_Mail"), "");
        mail_desk ann(site, "ann");
        ann.press(right + "e", "Press Home/Cancel to send.");
        ann.press("é " + cancel, "Note edited");
        ann.type(cancel);
        EXPECT_EQ(ann.wait_for_end(), 0);
        EXPECT_PRED_FORMAT2(IsSubstring, head + after, file_text(site.folder("ann", "Read_Mail")));
    }
}

TEST_F(desk_sending, editing_a_stored_message_changes_its_text_and_no_file) {
    store(site.home("ann") / ".talven", "[zormail]\nRead Mail=\n");
    foreign_message_for_ann();
    // Taken before the next two mails arrive, so it lists the parts of the first message alone.
    const std::string parts = parts_for("ann"), long_line = std::string(100, 'x') + "  \n";
    site.deliver("ann", "bob", "Only looked at", long_line);
    // The subject brings two more header lines with it, which makes this a message with an image
    // and no text.
    site.deliver("ann", "bob", "Photo\nMIME-Version: 1.0\nContent-Type: image/gif", "GIF89a\n");
    mail_desk ann(site, "ann");
    ann.press("e", "See the files.");
    ann.press("Do. " + cancel, "Note edited");
    ann.press(right + down + "e", "xxxxx");
    ann.close(cancel, "xxxxx");
    ann.press(down + "e", "This subject does not contain an editable text attachment");
    ann.close(enter, "This subject does not");
    ann.type(cancel);
    ann.wait_for_end();
    // Cutting at "See" drops the first "text/plain ", so the line reads "text/plain Do. See the
    // files." The HTML part and both files have to be as they were.
    EXPECT_PRED_FORMAT2(IsSubstring, "text/plain Do. " + parts.substr(parts.find("See")), parts_for("ann"));
    EXPECT_PRED_FORMAT2(IsSubstring, "\n\n" + long_line, file_text(site.mailbox("ann")));
}

TEST_F(desk_sending, a_list_s_addresses_are_served_and_nothing_goes_without_its_file) {
    files();
    store(site.notes("ann") / "Lteam", "bob\npat.lee@example.org\n");
    store(site.notes("ann").parent_path() / "LBob Baker", "pat.lee@example.org\n");
    // Takes the place of sendmail and keeps the message in a file named after its first argument,
    // the receiver's address.
    site.write_file("transfer", "#!/bin/sh\ncat > \"to.$1\"\n");
    site.run("chmod +x transfer");
    user_terminal ann(
        site, "ann",
        {"sh", "-c",
         "mount -t tmpfs none /usr/sbin && cp transfer /usr/sbin/sendmail &&"
         "{ [ ! -e /usr/lib/sendmail ] || mount --bind transfer /usr/lib/sendmail; } && zormail -s"});
    ann.answer("Send mail to", "Bob Baker\r");
    ann.wait_for("User name not found");  // not a list that somebody calls so
    ann.close("n\r", "User name not found");
    ann.type("team\r");
    write(ann, "Figures\rSee the file.");
    ann.press("o", "* bob");
    ann.close(cancel, "* bob");
    ann.press("a", "Include Attachments");
    ann.press("ax.bin\r\r" + cancel + "e", "Encoding Type");
    ann.press("n", "Encoding: None");
    ann.close(cancel, "Include Attachments");
    ann.press("s", "ERROR - The x.bin file is not a text file");
    ann.press("a", "Include Attachments");
    // The encoding is checked before anybody is served: bob, whose mailbox is on this machine, has
    // got nothing either.
    EXPECT_EQ(file_text(site.mailbox("bob")), "");
    ann.press("em", "Encoding: M.I.M.E");
    ann.close(cancel, "Include Attachments");
    ann.type("s");
    EXPECT_EQ(ann.wait_for_end(), 0);
    EXPECT_EQ(parts_for("bob"), "text/plain See the file.\napplication/octet-stream x.bin True\n");
    EXPECT_PRED_FORMAT2(IsSubstring, "See the file.", file_text(site.directory / "to.pat.lee@example.org"));
}

// A colleague renames it while the user writes.
TEST_F(desk_sending, another_file_that_has_got_the_name_of_the_attached_one_stays_here) {
    site.write_file("prices", "bolts 3.00\n");
    site.write_file("wages", "ann earns 4711\n");
    site.run("chmod 777 .");
    user_terminal ann(site, "ann", {"zormail", "-s"});
    address(ann, "", "bob");
    write(ann, "Prices\rSee the file.");
    ann.press("a", "Include Attachments");
    ann.press("aprices\r", "A description of the file");
    ann.press(enter, "F2 to browse");
    ann.close(cancel, "F2 to browse");
    ann.close(cancel, "Include Attachments");
    // The name still exists but belongs to another file now. If the desk went by the name alone,
    // bob would get the wages.
    site.run("mv wages prices");
    ann.press("s", "Another file is called prices now");
    EXPECT_EQ(file_text(site.mailbox("bob")), "");
}

TEST_F(desk_sending, a_failed_delivery_keeps_the_text_for_another_try) {
    std::filesystem::remove(site.mailbox("bob"));
    // A directory can't be written as a mailbox, so the delivery to bob fails while the one to
    // carl succeeds.
    std::filesystem::create_directory(site.mailbox("bob"));
    user_terminal ann(site, "ann", {"zormail", "-s"});
    address(ann, "", "bob");
    write(ann, "Lunch\rAt one?");
    ann.press("o", "* bob");
    ann.press("ca" + enter, "* carl");
    ann.close(cancel, "* bob");
    ann.press("s", "PRESS <ENTER>");
    ann.close(enter, "PRESS <ENTER>");
    ann.press("c", "Are you sure");
    ann.press("x\r", "Enter Y or N");
    ann.close("n\r", "Are you sure");
    // The second try leaves out carl, who has his mail already.
    ann.press("s", "PRESS <ENTER>");
    ann.close(enter, "PRESS <ENTER>");
    EXPECT_EQ(parts_for("carl"), "text/plain At one?\n\nCc: bob\n");  // once
    ann.type("e");
    write(ann, "at Joe's");
    std::filesystem::remove(site.mailbox("bob"));
    store(site.mailbox("bob"), "");
    ann.type("s");
    EXPECT_EQ(ann.wait_for_end(), 0);
    EXPECT_PRED_FORMAT2(IsSubstring, "To: bob\nSubject: Lunch at Joe's\nStatus: N\n\nAt one?\n",
                        file_text(site.mailbox("bob")));
    // After the change carl gets the mail again, although he had the first text.
    EXPECT_PRED_FORMAT2(IsSubstring, "Subject: Lunch at Joe's\n", file_text(site.mailbox("carl")));
}

TEST_F(desk_sending, a_user_without_a_mailbox_mails_himself_with_his_own_editor) {
    store(site.home("ann") / ".talven", "[zormail]\nPreferred Editor=Y\n");
    // The pattern matches an empty subject alone, as a new mail has it. seen is overwritten at
    // each call, so in the end it holds the answer as the editor got it. sed -i~ leaves a backup
    // beside the file, which has to be gone at the end as well.
    site.write_file(
        "editor",
        "#!/bin/sh\ncp \"$1\" ~/seen; sed -i~ 's/Subject:$/& Reminder\\nPay the rent in Köln./' \"$1\"\n");
    site.run("chmod +x editor");
    user_terminal ann(
        site, "ann", {"env", "MAIL=/nowhere/ann", "EDIT=" + (site.directory / "editor").string(), "zormail"});
    ann.wait_for("Appointments");
    address(ann, "s", "ann");
    ann.wait_for("copy-to-Folders");
    ann.press("s", "1KB Reminder");
    ann.press("r", "Pay the rent in Köln.");
    // The directory in MAIL doesn't exist, so the mail is kept among ann's notes. There ö is the
    // single Latin-1 byte F6, while the editor gets UTF-8.
    EXPECT_PRED_FORMAT2(IsSubstring, "Pay the rent in K\xf6ln.", file_text(site.notes("ann") / "mailbox"));
    ann.press("r", "Include original message");
    ann.press("y", "copy-to-Folders");
    EXPECT_PRED_FORMAT2(IsSubstring, ">Pay the rent in Köln.", file_text(site.home("ann") / "seen"));
    EXPECT_EQ(site.run("find ../tmp -type f"), "");
}
