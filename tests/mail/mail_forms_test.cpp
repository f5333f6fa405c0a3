// The desk's prompts and forms: addressees, folders, the user's defaults, the search and attachments.
#include <gtest/gtest.h>

#include "tests/mail/mail_site.h"

namespace fs = std::filesystem;
using namespace keys;

// answer() waits for the text before it types. Nothing is awaited after the s, so a caller has to
// wait for the program's end before it looks at mailboxes.
static void write_and_send(user_terminal& user) {
    user.answer("Press Home/Cancel to send.", "Hi\rHello" + cancel);
    user.answer("Attachment", "s");
}

static bool has_mail(const mail_site& site, const std::string& user) {
    return !file_text(site.mailbox(user)).empty();
}

TEST(recipient_prompt, unknown_names_and_cancelled_hosts_are_asked_again_and_lists_are_expanded) {
    mail_site site;
    store(site.notes("ann") / "Lteam", "bob\ncarl\n");
    user_terminal ann(site, "ann", {"zormail", "-s"});
    ann.answer("Send mail to", "nemo\r");
    // A plain return means no, so the prompt comes back and takes ann. Cancelling at her host
    // drops her too, and in the end the team alone gets the mail.
    ann.answer("Continue sending to this user (Y/N)?", "\rann\r");
    ann.wait_for("ann (Ann Archer)");
    ann.answer("Host machine", cancel + "team\r");
    write_and_send(ann);
    EXPECT_EQ(ann.wait_for_end(), 0);
    EXPECT_TRUE(has_mail(site, "bob"));
    EXPECT_TRUE(has_mail(site, "carl"));
    EXPECT_FALSE(has_mail(site, "ann"));
}

TEST(recipient_prompt, the_pick_list_pages_finds_names_and_shows_a_lists_members) {
    mail_site site;
    // These are more entries than one page holds, so that the list has to be paged. The 7 typed
    // later leads straight to 7up.
    std::string book = "7up:sales@example.com:Y\n";
    for (int i = 10; i < 30; i++)
        book += "p" + std::to_string(i) + ":p" + std::to_string(i) + "@example.com:Y\n";
    store(site.notes("ann") / ".internet", book);
    store(site.installation / "diary/Lall", "carl\nyvonne\n");
    user_terminal ann(site, "ann", {"zormail", "-s"});
    ann.answer("Send mail to", f2);
    ann.wait_for("all (L Pub)");
    ann.wait_for(" more ->");
    ann.answer("LIST (HELP for contents)", f2);
    ann.wait_for("yvonne");
    ann.answer("PRESS <ENTER>", enter + down + f2);
    ann.answer("User name is not a list", right + right);
    ann.answer("<- more  ", "7");
    ann.answer("Host Machine: sales@example.com", left + "a\r" + f4);
    ann.wait_for("Send mail to carl (Carl Cooper)");
}

TEST(recipient_prompt, the_members_of_all_marked_lists_get_the_mail) {
    mail_site site;
    store(site.notes("ann") / "Lours", "bob\n");
    store(site.installation / "diary/Lothers", "carl\n");
    user_terminal ann(site, "ann", {"zormail", "-s"});
    ann.answer("Send mail to", f2);
    // Letters look for a name, return marks it and F4 ends the choice. A mark stays while the next
    // name is sought, so both lists count.
    ann.answer("ours (L)", "oth\rour\r" + f4);
    write_and_send(ann);
    EXPECT_EQ(ann.wait_for_end(), 0);
    EXPECT_TRUE(has_mail(site, "bob"));
    EXPECT_TRUE(has_mail(site, "carl"));
}

TEST(defaults_form, a_folder_serves_one_purpose_and_is_made_when_asked) {
    mail_site site;
    mail_desk ann(site, "ann");
    ann.type("x");
    ann.answer("Extra Options", "d");
    // A folder can't serve twice: Inbox is taken by the incoming mail, and Read_Mail by the field
    // just left. After a refusal the first return takes the message away and the same field asks
    // again.
    ann.answer("Read            : Read_Mail", "c\rInbox\r");
    ann.answer("'Inbox' is defined as your in-mail folder", "\rRead_Mail\r");
    ann.answer("'Read_Mail' is defined as your read-mail folder", "\rOut\r");
    ann.answer("Folder 'Out' does not exist. Create it ?", "y" + f2);
    ann.answer("<RETURN> to select folder", "g\r");
    ann.answer("Deleted         : general", "\r\rx\r");
    ann.answer("Sort Order can only be (A)scending or (D)escending", "\rdesc\rx\r");
    ann.answer("Enter a 'Y' or 'N' only", cancel + "a");
    ann.wait_for("Sort Order      : DESC");
    EXPECT_TRUE(fs::exists(site.folder("ann", "Out")));
    // A refused value doesn't get in by way of Escape and Accept.
    ann.type("c" + up + "n\ra");
    ann.wait_until_gone("Sort Order      :");
    ann.type("d");
    ann.wait_for("Expand Text     : N");
}

TEST(folder_picker, pages_and_makes_a_new_destination) {
    mail_site site;
    site.deliver("ann", "bob", "Lunch", "At one?\n");
    for (int i = 10; i < 30; i++) store(site.folder("ann", "f" + std::to_string(i)), "");
    mail_desk ann(site, "ann");
    ann.type(right + "c");
    // <new folder> heads the first column, so f19 on the same row must begin another one.
    ann.wait_until(
        [&] { return ann.find("f19").row >= 0 && ann.find("f19").row == ann.find("<new folder>").row; },
        "f19 at the head of the second column");
    ann.answer("   more ->", f4);
    // F1 goes back to the first page, where return picks <new folder>.
    ann.answer("<- more   ", f1 + enter);
    ann.answer("Create a new folder", "f12\r");
    ann.answer("Folder 'f12' already exists", "\rmeals\r\r");
    ann.wait_for("Mail copied to meals folder");
    EXPECT_NE(file_text(site.folder("ann", "meals")).find("At one?"), std::string::npos);
}

TEST(find_form, its_buttons_come_in_pairs_and_a_found_subject_opens) {
    mail_site site;
    site.deliver("ann", "bob", "Lunch", "At one?\n");
    site.deliver("ann", "carl", "Other", "No lunch today\n");
    mail_desk ann(site, "ann");
    ann.type("x");
    ann.answer("Extra Options", "f");
    ann.answer("[ ] Subject (Faster search)", enter);
    ann.answer("Search text is mandatory", "lunch\r\r" + f2);
    ann.answer("[*] Current", "\r\r*\r");
    ann.wait_for("[ ] All             [ ] All");
    ann.answer("[*] Subject", enter);
    ann.wait_for("Inbox          Mar1  09:00 bob      Lunch");
    // Other has lunch in its text, but the search covers subjects alone. Case doesn't count: lunch
    // finds Lunch.
    EXPECT_EQ(ann.find("carl     Other").row, -1);
    ann.type(enter);
    ann.wait_for("At one?");
}

TEST(attachment_forms, files_are_checked_listed_and_extracted_under_another_name) {
    mail_site site;
    site.write_file("one.txt", "first\n");
    site.write_file("two.txt", "second\n");
    fs::create_directory(site.directory / "out");
    store(site.directory / "out/old", "old\n");
    user_terminal ann(site, "ann", {"zormail", "-s"});
    ann.answer("Send mail to", "bob\r");
    ann.answer("Host machine", enter);
    ann.answer("Press Home/Cancel to send.", "Hi\rHello" + cancel);
    ann.answer("Attachment", "a");
    ann.answer("Include Attachments", "aout\r");
    ann.answer("'out' is a directory", "\rnone\r");
    // A path may be typed with a backslash. one.txt is taken off the list again before the
    // sending, so what bob extracts must be the content of two.txt.
    ann.answer("File 'none' does not exist", "\r.\\one.txt\rFigures\rtwo.txt\r\r" + cancel + up + "re");
    ann.answer("Encoding Type", "u");
    ann.answer("Encoding: Unix-to-Unix", "em");
    ann.wait_for("Encoding: M.I.M.E");
    ann.wait_until_gone("one.txt");
    ann.type(cancel + "s");
    ann.wait_for_end();

    mail_desk bob(site, "bob");
    bob.type("r");
    bob.answer("Hello", "xa");
    bob.answer("Extract Attachments", "dnowhere\r");
    bob.answer("'nowhere' is not a directory", "\rout\r" + down);
    bob.answer("Description: Figures", "c\rn\r\rold\r");
    // Return declines the overwriting, and another name is asked for. Its backslash turns into a
    // slash, so the form shows ./new.
    bob.answer("WARNING: out/old exists, Overwrite ?", "\r.\\new\r");
    bob.answer("Y       N      N       ./new", "e");
    bob.wait_until([&] { return file_text(site.directory / "out/new") == "second\n"; }, "the extracted file");
    EXPECT_EQ(file_text(site.directory / "out/old"), "old\n");
}

TEST(attachment_forms, a_sender_makes_no_programs) {
    mail_site site;
    // The 777 asks for a file that everybody may execute. The # gives the line's length, three
    // bytes, which decode to Cat.
    site.deliver("bob", "ann", "Tool", "See\nbegin 777 tool\n#0V%T\n`\nend\n");
    mail_desk bob(site, "bob");
    bob.type("r");
    bob.answer("See", "xa");
    bob.answer("Extract Attachments", "e");
    const fs::path tool = site.home("bob") / "tool";
    // A file that was just made may still be empty, so its content is awaited too.
    bob.wait_until([&] { return fs::exists(tool) && file_text(tool) == "Cat"; }, "the extracted file");
    // 0111 covers the execute bits of owner, group and others. Whatever mode the sender names,
    // none of them may be set.
    EXPECT_EQ(fs::status(tool).permissions() & fs::perms(0111), fs::perms::none);
}
