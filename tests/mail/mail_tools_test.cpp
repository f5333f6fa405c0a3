// The desk's tools: mailing lists, the telephone directory, address books, news and the small pop-ups.
#include <gtest/gtest.h>

#include <fstream>

#include "tests/mail/mail_site.h"
#include "tests/support/expect_holds.h"

namespace fs = std::filesystem;
using namespace keys;

// Polls until the file exists and holds exactly this content, since the program writes some time
// after the key that causes it; a file written by half does not end the wait.
static void wait_for_file(terminal& user, const fs::path& file, const std::string& content) {
    user.wait_until([&] { return fs::exists(file) && file_text(file) == content; },
                    file.filename().string() + " to hold " + content);
}

// The tests compare the mode exactly, so 0644, as a usual umask of 022 would leave it, does not
// pass.
constexpr fs::perms everybody_writes = fs::perms(0666);

TEST(mailing_lists, a_public_list_is_made_changed_beside_another_user_and_deleted) {
    mail_site site;
    const fs::path team = site.installation / "diary/Lteam";
    store(site.notes("ann") / ".internet", "Zoe:zoe@example.com:Y\n");
    store(site.notes("ann") / "Lmine", "bob\n");
    user_terminal ann(site, "ann", {"zormail", "-l"});
    ann.answer("emove-user", "a");
    ann.answer("No current list", "c");
    ann.answer("Private:", "bob\r");
    ann.answer("List name cannot be a user name", "mine.lok\r\r");
    ann.answer("Error 22 creating list", enter);
    ann.wait_until_gone("Private:");
    ann.type("c");
    ann.answer("Private:", "mine\r\r");
    ann.answer("List already exists", "team\rn\r");
    ann.answer("Now select users to add to list", enter);
    ann.answer("select user(s) to add to list", "z\r");
    ann.answer("You cannot add a private name/list to a public list", down + enter);
    ann.wait_for("* bob");
    // Another writer adds pat while ann still has the list open with bob marked. Both must be in
    // the file after she leaves, so the program has to merge her change into the file as it is by
    // then, not write back what it read.
    std::ofstream(team, std::ios::app) << "pat@example.org\n";
    ann.type(cancel);
    wait_for_file(ann, team, "pat@example.org\nbob\n");
    EXPECT_EQ(fs::status(team).permissions(), everybody_writes);

    ann.type("a");
    ann.answer("* bob", "c\r" + cancel);
    wait_for_file(ann, team, "pat@example.org\nbob\ncarl\n");
    ann.type("r");
    ann.answer("mark for delete from list", enter + cancel);
    wait_for_file(ann, team, "pat@example.org\ncarl\n");

    ann.type("d");
    ann.answer("<RETURN> delete list", "t\r");
    ann.answer("Are you sure you want to delete list 'team (Pub)' ?", "x\r");
    ann.answer("Enter Y or N", "y\r");
    ann.wait_for("List deleted");
    EXPECT_FALSE(fs::exists(team));
}

TEST(mailing_lists, and_folders_have_names_of_as_many_letters_as_columns) {
    mail_site site;
    // Sets the single byte at offset 232; without conv=notrunc dd would cut off the rest of the
    // file.
    site.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    // Six letters that take 12 columns on the screen and 18 bytes in UTF-8, so a limit counted in
    // bytes could cut the name too early.
    store(site.notes("ann") / "L営業部の全員", "bob\ncarl\n");
    mail_desk ann(site, "ann");
    ann.press("n", "Create a new folder or subject");
    ann.press("f", "Folder Name :");
    ann.press("請求書と見積\r", "Accept the current");
    ann.close("\r", "Folder Name");
    ann.press("s", "Send mail to");
    ann.press("営業部の全員\r", "Press Home/Cancel to send.");
    ann.press("Hi\r" + cancel, "copy-to-Folders");
    ann.press("f", "<RETURN> to select folder");
    ann.press("請求書と見積\r", "copied to");
    ann.press("s", "Mail sent");
    EXPECT_HOLDS(file_text(site.folder("ann", "請求書と見積")), "Subject: Hi\n");
    for (const char* user : {"bob", "carl"})
        ann.wait_until([&] { return file_text(site.mailbox(user)).find("Subject: Hi\n") != std::string::npos; },
                       std::string("the mail to ") + user);
}

TEST(teledex, entries_are_entered_changed_and_deleted_and_those_of_others_stay) {
    mail_site site;
    const fs::path everybody = site.installation / "diary/.TELEDEX", own = site.notes("ann") / ".TELEDEX";
    user_terminal ann(site, "ann", {"zormail", "-t"});
    ann.answer("Telephone numbers by name", "e");
    // The first entry leaves the last question at its default and goes to the public file. In the
    // second, up returns from that question to the number, where 222 replaces the 2, and q is
    // refused until y makes the entry private.
    ann.answer("NUMBERS", "Zed\rAcme\r111\r\r" + ("Mum\rHome\r2\r" + up) + "222\rq\r");
    ann.answer("Enter Y or N only", "y\r\r");
    wait_for_file(ann, own, "Mum\tHome\t222\n");
    EXPECT_EQ(file_text(everybody), "Zed\tAcme\t111\n");
    EXPECT_EQ(fs::status(everybody).permissions(), everybody_writes);

    ann.type("n");
    ann.answer("Telephone numbers by company", "m");
    ann.wait_for("Acme            Zed                  111");
    // Neither line has the three fields of an entry. They arrive while ann is changing Zed to Zoe
    // and must survive that rewrite, and the deletion below as well.
    std::ofstream(everybody, std::ios::app) << "no entry\nNew\t999\n";
    ann.type("\r\rZoe\r\r" + cancel);
    wait_for_file(ann, everybody, "Zoe\tAcme\t111\nno entry\nNew\t999\n");

    ann.type("d");
    // The two returns mark the entry of Acme and the one after it, so one visit empties the
    // private file and takes one line from the public one.
    ann.answer("<RETURN> mark for delete", "a\r\r" + cancel);
    wait_for_file(ann, own, "");
    EXPECT_EQ(file_text(everybody), "no entry\nNew\t999\n");
}

TEST(teledex, has_room_for_as_many_letters_as_columns) {
    mail_site site;
    site.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    user_terminal ann(site, "ann", {"zormail", "-t"});
    ann.answer("Telephone numbers by name", "e");
    // The name has 20 letters in 20 columns, though 38 bytes, and is kept whole. The company has 9
    // letters of two columns each; 7 remain, which take 14 columns, and an eighth would need 16.
    ann.answer("NUMBERS", "Борис Александрович!\r株式会社田中製作所\r111\r\r");
    wait_for_file(ann, site.installation / "diary/.TELEDEX", "Борис Александрович!\t株式会社田中製\t111\n");
}

TEST(teledex, a_public_file_is_not_written_through_a_link) {
    mail_site site;
    store(site.home("ann") / "precious", "mine\n");
    fs::create_symlink(site.home("ann") / "precious", site.installation / "diary/.TELEDEX");
    user_terminal ann(site, "ann", {"zormail", "-t"});
    ann.answer("Telephone numbers by name", "e");
    ann.answer("NUMBERS", "Zed\rAcme\r111\r\r");
    ann.wait_for("Can't open '");
    EXPECT_EQ(file_text(site.home("ann") / "precious"), "mine\n");
}

TEST(address_books, entries_are_checked_sorted_moved_and_removed) {
    mail_site site;
    const fs::path own = site.notes("ann") / ".internet", everybody = site.installation / "diary/.internet";
    store(own, "  Zoe:  zoe@example.com:y\n");
    // Zed has the address of Zoe in capitals and no flag; the move of Zoe is refused because of
    // it, and the line itself comes through unchanged.
    store(everybody, "Zed:ZOE@example.com\n");
    mail_desk ann(site, "ann");
    ann.type("xi");
    ann.answer("Maintain Private Internet Address Database", "aPat\rpat\r");
    ann.answer("must contain an '@' symbol", "pat@example.\r");
    ann.answer("cannot end with an '@' symbol", "Zoe@Example.com\r");
    // Return dismisses the message, which came although the letters differ in case. The new
    // address is then entered with n, and the Y in the final file comes from the correction in the
    // public book.
    ann.answer("'Zoe@Example.com' is already linked to 'Zoe'", "\rpat@example.org\rn\r" + cancel + "m");
    ann.answer("Pat moved to public e-mail database", "m");
    ann.answer("'zoe@example.com' is already in the public database", "u");
    ann.answer("Maintain Public Internet Address Database", "c\r\ry\r" + cancel);
    wait_for_file(ann, everybody, "Pat:pat@example.org:Y\nZed:ZOE@example.com\n");

    ann.answer("Maintain Private", "r");
    ann.answer("Remove 'Zoe'", "yc");
    ann.answer("You are not positioned on a record", enter + cancel);
    ann.wait_until_gone("Maintain Private");
    // Removing the last record removes the private file as well, while the teledex leaves an empty
    // one.
    EXPECT_FALSE(fs::exists(own));
    EXPECT_FALSE(fs::exists(everybody.string() + ".lok"));
}

TEST(address_books, the_sender_of_a_message_is_added_once) {
    mail_site site;
    store(site.mailbox("ann"),
          "From pat@example.org Mon Mar  1 09:00:00 2021\nFrom: Pat Page <pat@example.org>\nSubject: "
          "Hi\n\nHello\n");
    mail_desk ann(site, "ann");
    ann.type("r");
    ann.answer("Hello", "xe");
    ann.answer("Full Name     : Pat Page", enter);
    wait_for_file(ann, site.notes("ann") / ".internet", "Pat Page:pat@example.org:Y\n");
    ann.wait_until_gone("Full Name");
    ann.type("xe");
    ann.answer("Full Name     : Pat Page", enter);
    ann.wait_for("'pat@example.org' is already linked to 'Pat Page'");
}

TEST(news, items_are_entered_read_seen_and_deleted) {
    mail_site site;
    const fs::path old_item = site.installation / "news/Nold";
    std::string text = "Subject: Stocktaking\n\n";
    for (int line = 1; line <= 20; line++) text += "shelf " + std::to_string(line) + "\n";
    fs::create_directory(old_item.parent_path());
    store(old_item, text);
    // A hundred days is more than the three months that the question about old items offers, yet
    // the item is unread and so still in the first list.
    fs::last_write_time(old_item, fs::file_time_type::clock::now() - std::chrono::days(100));
    mail_desk ann(site, "ann");
    ann.type("xn");
    ann.answer("Stocktaking", "e");
    ann.answer("Press Home/Cancel to send.", cancel);  // nothing is written, and nothing posted
    ann.wait_until_gone("Press Home/Cancel to send.");
    ann.type("e");
    ann.answer("Press Home/Cancel to send.", "Secret draft" + cancel);
    ann.answer("Send Cancel Edit", "c");
    ann.answer("Are you sure you want to cancel the current mail ?", "y\r");
    ann.answer("Read Enter Print Old", "e");
    ann.answer("Press Home/Cancel to send.", "Party\rAt five" + cancel);
    ann.answer("Send Cancel Edit", "s");
    // Up goes from Party to Stocktaking, whose 20 shelf lines need a second page, and x leads from
    // page to page and on to Party.
    ann.answer("ann      Party", up + "r");
    ann.answer("shelf 1", "x");
    ann.answer("shelf 20", "x");
    ann.answer("At five", "x");
    ann.answer("ann      Party", "p");
    ann.answer("' created", cancel);
    ann.wait_until_gone("Read Enter Print Old");

    ann.type("n");
    ann.answer("Read Enter Print Old", "p");
    ann.answer("You are not positioned on a news item", "\ro");
    ann.answer("Stocktaking", "d");
    ann.answer("How many months old? 3", "0\r\r");
    ann.wait_for("1 news items deleted");
    EXPECT_FALSE(fs::exists(old_item));
}

TEST(small_tools, calculator_calendar_and_status_do_their_work) {
    mail_site site;
    site.deliver("ann", "bob", "One", "1\n");
    site.deliver("ann", "bob", "Two", "2\n");
    fs::create_directory(site.installation / "news");
    store(site.installation / "news/Nitem", "Subject: Party\n");
    mail_desk ann(site, "ann");
    ann.type("xc");
    // Left deletes the 9, return works out 7+5, and 12 times 1000 gives 12000.
    ann.answer("CALCULATOR", "7+59" + left + "\r*1000=");
    ann.answer("12000", cancel);
    ann.wait_until_gone("CALCULATOR");

    ann.type("s");
    ann.wait_for("  2 Mail messages");
    ann.wait_for("  1 News items");
    ann.answer("  0 Todo list entries", enter);
    ann.wait_until_gone("Todo list entries");

    ann.type("a");
    ann.wait_for("Su Mo Tu We Th Fr Sa");
    // Walks back a month at a time from today, so the clock must not be before February 2024.
    for (std::string title; (title = ann.text(3, 6, 21)).find("February 2024") == title.npos;) {
        ann.type(left);
        // The title may change before the drawing is done. The cursor's return to its place marks
        // the end, and only then may the next key or the reading of the days follow.
        ann.wait_until(
            [&] {
                return ann.text(3, 6, 21) != title && ann.cursor() == terminal::position{0, 7};
            },
            "the month before");
    }
    // February 2024 starts on a Thursday, the fifth column, and as a leap month ends on the 29th.
    EXPECT_EQ(ann.text(5, 6, 20), "             1  2  3");
    EXPECT_EQ(ann.text(9, 6, 20), "25 26 27 28 29      ");
}

TEST(small_tools, the_command_window_runs_a_command_and_gives_the_desk_back) {
    mail_site site;
    // The sum itself is not in the file, so 4321 on the screen can only come from running expr.
    store(site.installation / "lib/zorcmnd", "sum | expr 4000 + 321 | 0 | | W | Adds up\n");
    mail_desk ann(site, "ann");
    ann.type(command);
    ann.answer("Sum", enter);
    ann.answer("4321", cancel);
    ann.wait_until_gone("4321");
    ann.wait_for("Appointments");
}
