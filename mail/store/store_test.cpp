// Mailboxes, folders, locks and delivery, in an installation of the test's own.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "display/display.h"
#include "lib/file_contents.h"
#include "lib/lock_wait.h"
#include "lib/scoped_value.h"
#include "lib/site/mailbox_path.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "mail/store/boxes/folders.h"
#include "mail/store/boxes/mail_format.h"
#include "mail/store/boxes/mail_lock.h"
#include "mail/store/boxes/mailbox.h"
#include "mail/store/boxes/noted_change.h"
#include "mail/store/delivery/daemon_client.h"
#include "mail/store/delivery/delivery.h"
#include "mail/store/message/encodings.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/services/mail_profile.h"
#include "mail/store/services/news.h"
#include "mail/store/services/pick_lists.h"
#include "mail/store/session.h"
#include "spool/mail/recipients.h"

namespace fs = std::filesystem;
using namespace std::literals;

// The fixed sender and second make messages comparable byte for byte, and make equal letters
// impossible to tell apart by this line.
const std::string from = "From bob Mon Mar  1 09:00:00 2021\n";
static std::string said;

static std::string letter(const std::string& subject, char status = 'N') {
    return from + "Subject: " + subject + "\nStatus: " + status + "\n\ntext\n";
}

// Joins the first word of each subject in the order of the box, so one string such as "ab" checks
// number, order and identity together.
static std::string subjects(const mail_list& messages) {
    std::string all;
    for (const mail_msg& message : messages)
        all += word_of(get_mail_field(message.text(), "subject", arpa_any), 1);
    return all;
}

namespace {

// Each test gets a new directory tree with ann as its user. The environment has to be set before
// get_talven and start_mail_session, which derive the global paths, and everything the store says
// is collected in said.
struct mail_store : testing::Test {
    std::string root = testing::TempDir() + "mailXXXXXX";

    mail_store() {
        // mkdtemp replaces the six X in the string's own buffer, and the '/' is added to the
        // result.
        root = mkdtemp(root.data()) + "/"s;
        for (const char* directory : {"lib", "diary", "mail", "news"}) fs::create_directory(root + directory);
        put(root + "lib/zoruser", "ann:9:E::Ann Archer\n9to5\nbob:5\nannabel:5\n");
        setenv("TALVEN", root.c_str(), 1);
        setenv("HOME", root.c_str(), 1);
        setenv("MAIL", (root + "mail/ann").c_str(), 1);
        get_talven();
        user_name = "ann";
        start_mail_session();
        // These two are set after start_mail_session, which would otherwise put the machine's own
        // news directory and mail program back.
        newsdir = root + "news/";
        sendmaildir = root + "transfer";
        put(sendmaildir, "#!/bin/sh\n{ echo \"$# $1\"; cat; } > \"$0.got\"\n");
        fs::permissions(sendmaildir, fs::perms::owner_all);
        said.clear();
        dialogue.message = dialogue.acknowledged =
            dialogue.box = [](const std::string& text) { said += text; };
        claim_notedir();
    }
    ~mail_store() override {
        // The daemon connection and the pick list are globals of the process and would otherwise
        // reach into the next test.
        daemon_session = {};
        user_name_list.clear();
        fs::remove_all(root);
    }

    static void put(const std::string& path, const std::string& bytes) { std::ofstream(path) << bytes; }
    // A missing file gives "none" and an empty one "", so tests can tell the two apart.
    static std::string got(const std::string& path) { return file_contents(path).value_or("none"); }
    // The box comes and goes by value, so two calls give two independent views of one file, like
    // two desks.
    static mailbox opened(mailbox box) {
        read_mail(box);
        return box;
    }
    static mail_msg& nth(mailbox& box, int index) { return *std::next(box.messages.begin(), index); }

    // Runs in a child whose files can't grow beyond the limit; gives its wait status.
    template <class work>
    static int with_file_limit(std::size_t bytes, const work& run) {
        // The limit can't be raised again by an ordinary process, hence the child. What it changes
        // in memory is lost to the test and only its files remain. A status of 0 means that run
        // gave true, 256 that it gave false, and a signal shows as one.
        if (const pid_t child = fork(); child != 0) {
            int status = 0;
            waitpid(child, &status, 0);
            return status;
        }
        const rlimit limit{bytes, bytes};
        setrlimit(RLIMIT_FSIZE, &limit);
        // _exit skips the destructors, since the fixture's would remove the directory that the
        // parent still needs.
        _exit(run() ? 0 : 1);
    }
};

}  // namespace

TEST_F(mail_store, a_mailbox_splits_only_where_a_message_begins) {
    const auto multipart = [](const std::string& subtype) {
        return from + "Subject: a\nMime-Version: 1.0\nContent-Type: multipart/" + subtype +
               ";\n boundary=b\n\n--b\n\n" + letter("x");
    };
    // A Received field marks the message as come from elsewhere. In such a message neither a note
    // mark nor a digest may swallow the letters behind it.
    const std::string stranger = from + "Received: by x\n", dated = from.substr(from.find(" Mon"));
    const std::string open_digest = "Mime-Version: 1.0\nContent-Type: multipart/digest; boundary=b\n\n";
    // In the first case "From here on" has no date and stays text of a. A closed digest keeps x
    // inside a, giving "ab", but a mixed multipart or a digest without its closing line gives
    // "axb". Lines with "from" in small letters or "From:" begin no message even with a date,
    // while a quoted sender with a blank and an escaped quote does.
    const std::pair<std::string, const char*> cases[] = {
        {"junk\n" + letter("a") + "From here on\n" + letter("b"), "ab"},
        {letter("a") + "<< attached note >>\n" + letter("x") + letter("b"), "ab"},
        {from + "Received: by x\nSubject: a\n\n<< attached note >>\n\n" + letter("b"), "ab"},
        {multipart("digest") + "--b--\n" + letter("b"), "ab"},
        {multipart("mixed") + "--b--\n" + letter("b"), "axb"},
        {multipart("digest") + letter("b"), "axb"},
        // No stranger decides how the others' mail is read.
        {stranger + "Subject: a\n" + open_digest + letter("b") + letter("c") + "--b--\n", "abc"},
        {stranger + "Subject: a\n\nfrom x" + dated + open_digest + letter("b") + "--b--\n", "ab"},
        {stranger + "Subject: a\nFrom: x" + dated + open_digest + letter("b") + "--b--\n", "ab"},
        {letter("a") + "From \"x \\\" y\"@z.org" + dated + "Received: by x\nSubject: b\n\n" +
             "<< attached note >>\n" + letter("c"),
         "abc"}};
    for (const auto& [bytes, expected] : cases)
        EXPECT_EQ(subjects(read_the_mail(bytes, type_mailbox).messages), expected) << bytes;
}

TEST_F(mail_store, a_rewrite_keeps_what_others_did_meanwhile) {
    // The zero byte and the line of 9000 characters have to come through the rewrite unchanged,
    // which a copy by C strings or by short line buffers would not manage.
    const std::string odd = letter("c") + "zero\0byte"s + std::string(9000, 'x') + '\n';
    put(maildir, "Forward to x\n" + letter("a") + letter("a") + letter("b") + odd + letter("d"));
    mailbox box = opened(inbox());
    // Of the two equal letters a only one is deleted. The marks for b and d are set too, but d has
    // gone by the time of the rewrite, so its mark is dropped and d does not come back.
    delete_subject(box, nth(box, 0), true);
    change_status_subject(box, nth(box, 2), true);
    change_status_subject(box, nth(box, 4), true);
    // One message has gone and two have come, all of the same sender and second.
    put(maildir,
        "Forward to x\n" + letter("a") + letter("a") + letter("b") + odd + letter("a") + letter("e"));
    // Opened before the rewrite and read afterwards through /proc, this descriptor shows the new
    // contents only if the same file was written in place. A rename over it would leave the old
    // text here.
    const file_descriptor held_open(maildir, O_RDONLY);
    ASSERT_TRUE(rewrite_mail(box));
    EXPECT_EQ(got("/proc/self/fd/" + std::to_string(held_open.get())),
              "Forward to x\n" + letter("a") + letter("b", 'R') + odd + letter("a") + letter("e"));
    EXPECT_EQ(subjects(box.messages), "abcae");
    // No copy made for the rewrite may remain in the note directory.
    EXPECT_TRUE(fs::is_empty(notedir));
}

// Many machines have one group for all users.
TEST_F(mail_store, a_new_users_letters_are_closed_to_his_group) {
    EXPECT_EQ(fs::status(notedir).permissions(), fs::perms::owner_all);
}

TEST_F(mail_store, what_two_desks_have_read_is_filed_once_and_no_edit_is_lost) {
    put(maildir, letter("a") + letter("b") + letter("c"));
    mailbox one = opened(inbox()), other = opened(inbox());
    // Both desks have read a, but the folder gets it once. The first desk then deletes b, which
    // the second has edited; the edit wins and is put back at the end, giving "cedited".
    for (mailbox* box : {&one, &other}) change_status_subject(*box, nth(*box, 0), true);
    delete_subject(one, nth(one, 1), true);
    replace_subject(other, nth(other, 1), "Subject: edited\n\n");
    ASSERT_TRUE(rewrite_inbox(one, "read") && rewrite_inbox(other, "read"));
    EXPECT_EQ(subjects(opened(folder_box("read")).messages), "a");
    EXPECT_EQ(subjects(opened(inbox()).messages), "cedited");
    // The edited message that was put back is the desk's own and does not count as new mail.
    EXPECT_EQ(other.arrived, 0u);
    one = opened(inbox()), other = opened(inbox());
    for (mailbox* box : {&one, &other})
        EXPECT_EQ(move_messages(*box, std::vector{&nth(*box, 0)}, "moved"), 1u);
    EXPECT_EQ(subjects(opened(folder_box("moved")).messages), "c");

    // What can't be filed stays, and can still be deleted.
    fs::create_directory(make_notefile("no-file"));
    one = opened(inbox());
    change_status_subject(one, nth(one, 0), true);
    EXPECT_EQ(move_messages(one, std::vector{&nth(one, 0)}, "no-file"), 0u);
    EXPECT_EQ(subjects(opened(inbox()).messages), "edited");
    delete_subject(one, nth(one, 0), true);
    // With its only message deleted, nothing is left to file, so the useless folder no longer
    // hinders the rewrite.
    ASSERT_TRUE(rewrite_inbox(one, "no-file"));
    EXPECT_EQ(got(maildir), "");
}

TEST_F(mail_store, markers_frame_each_message_and_belong_to_none) {
    put(root + "lib/startofmail", "\1\1\n");
    put(root + "lib/endofmail", "\2\n");
    // The fixture started the session before these files existed, so the markers are read again.
    check_mail_type();
    put(maildir, "\1\1\n" + letter("a") + "\2\n\1\1\n" + letter("b") + "\2\n");
    mailbox box = opened(inbox());
    EXPECT_EQ(from + std::string(nth(box, 0).text()), letter("a"));
    delete_subject(box, nth(box, 1), true);
    // A letter arrives while the box is open; the rewrite must frame it, keep it and still drop b
    // with its markers.
    ASSERT_TRUE(write_mail("ann", "", "Subject: c\n\n", false));
    ASSERT_TRUE(rewrite_mail(box));
    EXPECT_EQ(subjects(box.messages), "ac");
    EXPECT_TRUE(got(maildir).starts_with("\1\1\n" + letter("a") + "\2\n\1\1\nFrom ann "));
}

TEST_F(mail_store, a_filed_or_edited_message_stays_one_message) {
    // The first From line is kept as the envelope and the second, which would begin another
    // message, gets ">>". A form feed at the start of a line would do the same in a folder and is
    // moved one blank to the right. The word Status in the body stays, while the field changes
    // from G to R.
    ASSERT_TRUE(write_note("f", from + from + "Subject: a\nStatus: G\n\nStatus\n\fpage"));
    EXPECT_EQ(got(make_notefile("f")),
              "\f\n" + from + ">>" + from + "Subject: a\nStatus: R\n\nStatus\n \fpage\n");
    const mailbox first = opened(folder_box("f"));
    ASSERT_TRUE(file_message("g", first.messages.front()));
    // Filing a message that is already in folder form adds no second layer of quoting.
    EXPECT_EQ(got(make_notefile("g")), got(make_notefile("f")));
    put(maildir, letter("b"));
    for (mailbox box : {opened(folder_box("f")), opened(inbox())}) {
        // The new text contains the separators of both kinds of box, a form feed line and a From
        // line, and must still be read back as one message.
        replace_subject(box, nth(box, 0), "Subject: c\n\n\f\n" + letter("x"));
        ASSERT_TRUE(rewrite_mail(box));
        EXPECT_EQ(subjects(opened(box).messages), "c");
    }
    EXPECT_FALSE(create_new_folder("../x", false));
}

TEST_F(mail_store, neither_a_note_nor_a_digest_that_is_left_open_hides_later_mail) {
    const std::string mark = "<< attached note >>\n";
    const std::string digest = "\nMime-Version: 1.0\nContent-Type: multipart/digest; boundary=z\n";
    // Each text leaves something open, or closes what was never opened. All five must be found
    // again, in their order of arrival.
    for (const std::string& text :
         {"Subject: a\n\n" + mark + mark, "Subject: b\n\n" + mark + letter("x"), "Subject: c" + digest,
          "Subject: d" + digest + "\n--z\n", "Subject: e\n\n--z--\n"s})
        ASSERT_TRUE(write_mail("ann", "", text, true));
    mailbox box = opened(inbox());
    ASSERT_EQ(subjects(box.messages), "abcde");
    // The same has to hold for text that comes in by editing, so f and g are given open endings as
    // well.
    replace_subject(box, nth(box, 1), "Subject: f\n\n" + mark);
    replace_subject(box, nth(box, 2), "Subject: g" + digest + '\n');
    ASSERT_TRUE(rewrite_mail(box));
    EXPECT_EQ(subjects(box.messages), "afgde");
}

TEST_F(mail_store, a_write_that_fails_changes_nothing) {
    // This text has 115 bytes. Under a limit of 200 the copy fits and the new body of 500 does
    // not, while a limit of 10 stops even the copy.
    const std::string before = from + "Subject: no status\n\n" + letter("b"), body(500, 'x');
    put(maildir, before);
    put(make_notefile("f"), "\f\nold\n");
    const auto grow = [&] {
        mailbox box = opened(inbox());
        replace_subject(box, nth(box, 0), body);
        return !rewrite_mail(box) && said.ends_with("Can't re-write '" + maildir + "'");
    };
    EXPECT_EQ(with_file_limit(10, grow), 0);  // already the copy fails
    EXPECT_EQ(with_file_limit(200, grow), 0);
    EXPECT_EQ(
        with_file_limit(200, [&] { return !write_mail("ann", "", body, false) && !write_note("f", body); }),
        0);
    EXPECT_EQ(with_file_limit(200, [&] { return !write_news(body); }), 0);
    EXPECT_EQ(got(maildir), before);
    EXPECT_EQ(got(make_notefile("f")), "\f\nold\n");
    EXPECT_TRUE(fs::is_empty(newsdir));
    // After a failure that was handled, no copy may lie about that would later be taken for the
    // remains of a killed rewrite.
    recover_mail();
    EXPECT_FALSE(access_folder("Recovered", false));
}

TEST_F(mail_store, where_nothing_more_fits_messages_can_still_be_deleted) {
    // Each letter has 61 bytes, so the box has 244 and can't be copied under the limit of 150.
    // Without a and c it has 122, which can be written in place.
    const std::string all = letter("a") + letter("b") + letter("c") + letter("d");
    put(maildir, all);
    put(make_notefile("f"), folder_form(letter("a")) + folder_form(letter("b")) + folder_form(letter("c")));
    for (const auto& open_box : {std::function(inbox), {[] { return folder_box("f"); }}}) {
        const auto drop = [&] {
            mailbox box = opened(open_box());
            delete_subject(box, nth(box, 0), true);
            delete_subject(box, nth(box, 2), true);
            return rewrite_mail(box) && said.empty();
        };
        EXPECT_EQ(with_file_limit(150, drop), 0);
    }
    EXPECT_EQ(got(maildir), letter("b") + letter("d"));
    EXPECT_EQ(got(make_notefile("f")), folder_form(letter("b")));

    put(maildir, all);
    const auto file_away = [] {
        // Filing has to work under the same limit: a and c go to the folder, which starts empty,
        // and the inbox shrinks only to b and d.
        mailbox box = opened(inbox());
        for (const int read : {0, 2}) change_status_subject(box, nth(box, read), true);
        return rewrite_inbox(box, "read") && said.empty();
    };
    EXPECT_EQ(with_file_limit(150, file_away), 0);
    EXPECT_EQ(got(maildir), letter("b") + letter("d"));
    EXPECT_EQ(subjects(opened(folder_box("read")).messages), "ac");
}

TEST_F(mail_store, a_kill_in_the_middle_of_a_rewrite_leaves_the_folder_recovered) {
    put(maildir, letter("a") + letter("b"));
    const int status = with_file_limit(200, [&] {
        // Replaces the harmless handler, so that the first write beyond 200 bytes kills the
        // process in mid-rewrite. The copy of 122 bytes has been made by then.
        std::signal(SIGXFSZ, [](int) { raise(SIGKILL); });
        mailbox box = opened(inbox());
        replace_subject(box, nth(box, 0), std::string(500, 'x'));
        return rewrite_mail(box);
    });
    ASSERT_TRUE(WIFSIGNALED(status));
    // The old text is already overwritten at this point, so the recovered messages can come only
    // from the copy.
    ASSERT_EQ(got(maildir).find("Subject"), std::string::npos);
    recover_mail();
    // A second call must not file them again, or the folder would read "abab".
    recover_mail();
    EXPECT_EQ(subjects(opened(folder_box("Recovered")).messages), "ab");
}

TEST_F(mail_store, the_lock_files_of_a_killed_writer_go_stale_together) {
    // Both files are six minutes old, as a killed writer leaves them. If only one were judged
    // stale, the other would still block the delivery.
    for (const char* suffix : {".lock", ".lok"}) {
        put(maildir + suffix, "");
        fs::last_write_time(maildir + suffix, fs::file_time_type::clock::now() - 6min);
    }
    EXPECT_TRUE(write_mail("ann", "", "Subject: a\n\n", false));
    EXPECT_FALSE(fs::exists(maildir + ".lock") || fs::exists(maildir + ".lok"));
}

TEST_F(mail_store, a_lock_waits_for_each_kind_and_removes_only_its_own) {
    put(maildir, "");
    for (const std::string& suffix : {""s, ".lock"s, ".lok"s}) {
        file_descriptor other(maildir + suffix, O_RDWR | O_CREAT);
        // F_OFD_SETLK ties the lock to the open file and not to the process, as plain F_SETLK
        // does. Only so can this test's own process be kept waiting by it. The call demands a
        // process id of 0, which the empty initializer gives.
        struct flock whole {};
        whole.l_type = F_WRLCK;
        ASSERT_EQ(fcntl(other.get(), F_OFD_SETLK, &whole), 0);
        std::atomic<bool> let_go = false;
        std::jthread holder([&] {
            std::this_thread::sleep_for(30ms);
            // Set before the lock is released, so whoever gets the lock is certain to find the
            // flag true.
            let_go = true;
            other.close();
            // The lock files are removed by their holder, but the mailbox itself, with the empty
            // suffix, must stay.
            if (!suffix.empty()) fs::remove(maildir + suffix);
        });
        const mail_lock lock = create_lock(maildir);
        EXPECT_TRUE(lock && let_go) << suffix;
        EXPECT_TRUE(fs::exists(maildir + ".lock") && fs::exists(maildir + ".lok"));
    }
    put(maildir + ".lock", "");
    // A date in the future does not count as stale, so the attempt ends with the patience of 50
    // ms. The same file dated six minutes back is taken over, and both names vanish with the
    // temporary lock.
    fs::last_write_time(maildir + ".lock", fs::file_time_type::clock::now() + 6min);
    {
        const scoped_value patience(lock_patience, 50ms);
        EXPECT_FALSE(create_lock(maildir)) << "the clock of a file server is ahead";
    }
    fs::last_write_time(maildir + ".lock", fs::file_time_type::clock::now() - 6min);
    EXPECT_TRUE(create_lock(maildir));
    EXPECT_FALSE(fs::exists(maildir + ".lock") || fs::exists(maildir + ".lok"));
}

TEST_F(mail_store, no_lock_is_taken_over_when_nobody_is_there_to_ask) {
    put(maildir, letter("a"));
    put(maildir + ".lok", "");
    dialogue.retry = [](const std::string&) { return false; };
    const scoped_value on_screen(use_curses, true);
    // A retry that answers false would permit taking the lock over; with must_backout set, that
    // answer must not count and the other's file stays.
    must_backout = 1;
    EXPECT_FALSE(create_lock(maildir));
    must_backout = 0;
    EXPECT_TRUE(fs::exists(maildir + ".lok"));
}

TEST_F(mail_store, whoever_keeps_his_mailbox_locked_stops_no_sender) {
    put(root + "mail/bob", "");
    const file_descriptor theirs(root + "mail/bob", O_RDWR);
    struct flock whole {};
    whole.l_type = F_WRLCK;
    // The kernel holds this lock for as long as the descriptor is open, so even the answer to take
    // it over can't help. The sender gets an error after 50 ms, without and with a screen.
    ASSERT_EQ(fcntl(theirs.get(), F_OFD_SETLK, &whole), 0);
    const scoped_value patience(lock_patience, 50ms);
    dialogue.retry = [](const std::string&) { return false; };  // take it over
    for (const bool at_screen : {false, true}) {
        const scoped_value on_screen(use_curses, at_screen);
        EXPECT_FALSE(write_mail("bob", "", "Subject: a\n\n", false));
    }
    EXPECT_EQ(said, "\nError sending mail to 'bob'Error sending mail to 'bob'");
}

TEST_F(mail_store, a_public_file_is_whole_again_after_a_kill_in_the_middle_of_its_change) {
    const std::string path = pubnotedir + "Lstaff", before(300, 'x');
    put(path, before);
    // The child dies while it changes the file, which is left with the new beginning and the old
    // end. The note written to the lock file beforehand holds all that is needed to finish.
    const int status = with_file_limit(200, [&] {
        std::signal(SIGXFSZ, [](int) { raise(SIGKILL); });
        const mail_lock lock = create_pub_lock(path);
        const file_descriptor file(path, O_RDWR);
        return make_noted_change(lock.file(), path, file.get(), "bob\n");
    });
    ASSERT_TRUE(WIFSIGNALED(status));
    ASSERT_TRUE(got(path).starts_with("bob\n") && got(path).ends_with("x"));
    finish_public_changes();
    EXPECT_EQ(got(path), "bob\n");
    EXPECT_FALSE(fs::exists(path + ".lok"));
    // Neither a lock that is held nor one that other programs make is taken over.
    const mail_lock held = create_pub_lock(path);
    put(pubnotedir + "Lother.lok", "");
    finish_public_changes();
    EXPECT_TRUE(fs::exists(path + ".lok") && fs::exists(pubnotedir + "Lother.lok"));
    // A note that others could write, perhaps under another lock's name, changes no file that is closed to
    // them.
    put(pubnotedir + "Lmine", "ann\n");
    // A note is the length of the new contents on one line and then the contents: "bob\n" has 4
    // bytes.
    put(pubnotedir + "Lmine.lok", "4\nbob\n");
    fs::permissions(pubnotedir + "Lmine", fs::perms(0644));
    fs::permissions(pubnotedir + "Lmine.lok", fs::perms(0666));
    finish_public_changes();
    EXPECT_EQ(got(pubnotedir + "Lmine"), "ann\n");
    // Endless ones don't fill the memory.
    for (const char* name : {"Lendless", "Lendless.lok", "Lother.lok"}) {
        put(pubnotedir + name, "4\nbob\n");
        // resize_file makes the file a tebibyte long without using disk space, so reading it whole
        // would be the only cost.
        fs::resize_file(pubnotedir + name, std::uintmax_t{1} << 40);
    }
    finish_public_changes();
    std::vector<std::string> members;
    EXPECT_FALSE(read_mail_list(pubnotedir + "Lendless", members));
    // Nor do many long ones fill the disk for whoever opens the desk.
    std::uintmax_t written = 0;
    // The first round lays out 20 notes of a million bytes each and then finishes changes once;
    // the second adds up what was written. The sum must be above zero but below five million, so
    // one call does a part and leaves the rest.
    for (const bool noted : {true, false})
        for (int i = 0; i < 20; i++) {
            const std::string many = pubnotedir + "Lmany" + std::to_string(i);
            if (noted) put(many, ""), put(many + ".lok", "1000000\n" + std::string(1000000, 'x'));
            if (!noted) written += fs::file_size(many);
            if (noted && i == 19) finish_public_changes();
        }
    EXPECT_TRUE(written > 0 && written < 5'000'000) << written;
    // The note of a change that can't be finished here stays.
    fs::create_directory(pubnotedir + "Lclosed");
    // A directory stands where the file should be, so the change can't be made and its note must
    // survive for a later attempt.
    put(pubnotedir + "Lclosed.lok", "4\nbob\n");
    finish_public_changes();
    EXPECT_EQ(got(pubnotedir + "Lclosed.lok"), "4\nbob\n");
}

TEST_F(mail_store, nobody_stops_changes_to_a_public_file_by_what_he_puts_in_place_of_its_lock) {
    const scoped_value patience(lock_patience, 50ms);
    const std::string path = pubnotedir + "Lstaff", name = path + ".lok";
    for (const bool can_be_opened : {true, false})
        for (const auto age : {-6min, 6min}) {
            SCOPED_TRACE(can_be_opened);
            put(path, "ann\n");
            can_be_opened ? put(name, "") : void(fs::create_directory(name));
            EXPECT_FALSE(create_pub_lock(path)) << "it may be another program's";
            fs::last_write_time(name, fs::file_time_type::clock::now() - age);
            {
                const mail_lock lock = create_pub_lock(path);
                const file_descriptor file(path, O_RDWR);
                EXPECT_TRUE(lock && make_noted_change(lock.file(), path, file.get(), "bob\n"));
                // While the lock is held a second attempt must fail, although an old date had just
                // let the first one through.
                EXPECT_FALSE(create_pub_lock(path));
            }
            EXPECT_EQ(got(path), "bob\n");
            // Clears the name for the next round, which may need a directory where this one had a
            // file.
            fs::remove(name);
        }
}

TEST_F(mail_store, a_colleague_sees_that_the_lock_of_a_shared_file_is_held) {
    // Only root can switch to another user id and back.
    if (getuid() != 0) GTEST_SKIP() << "acts as another user";
    constexpr uid_t colleague = 65534;
    const scoped_value patience(lock_patience, 50ms);
    const std::string path = pubnotedir + ".internet";
    put(path, "");
    fs::permissions(path, fs::perms(0664));
    // The colleague must be able to create and remove names here, so that a refusal comes from the
    // lock and not from the directory's mode.
    for (const std::string& directory : {root, pubnotedir}) fs::permissions(directory, fs::perms(0777));
    std::optional<mail_lock> held = create_pub_lock(path);
    // The lock looks six minutes old but is still held, so its age alone must not let anybody take
    // it.
    fs::last_write_time(path + ".lok", fs::file_time_type::clock::now() - 6min);
    const auto is_taken = [&] { return seteuid(colleague) == 0 && create_pub_lock(path) && seteuid(0) == 0; };
    EXPECT_FALSE(is_taken());
    // If the lock was refused, the chain in is_taken stopped before its last seteuid, so the way
    // back to root is made here.
    ASSERT_EQ(seteuid(0), 0);
    held.reset();
    EXPECT_TRUE(is_taken());
}

TEST_F(mail_store, the_private_inbox_moves_once_behind_the_systems_mail) {
    put(maildir, letter("a"));
    put(private_inbox_path(), letter("b") + letter("c"));
    move_private_inbox();
    // The second call finds nothing more to move; otherwise b and c would appear twice.
    move_private_inbox();
    EXPECT_EQ(subjects(opened(inbox()).messages) + said, "abc");

    // Who reads why it can't be moved keeps nobody from his mail.
    put(private_inbox_path(), letter("d"));
    // Ten bytes of room can't hold the 61 of d, so the move fails and reports it. The replaced box
    // function ends the child with 0 only if no lock file exists at that moment. Should no box
    // appear at all, the child ends with 1 and the test fails too.
    const bool is_free = with_file_limit(fs::file_size(maildir) + 10, [&] {
                             dialogue.box = [](const std::string&) {
                                 const auto is_locked = [](const std::string& path) {
                                     return fs::exists(path + ".lok") || fs::exists(path + ".lock");
                                 };
                                 _exit(is_locked(maildir) || is_locked(private_inbox_path()));
                             };
                             move_private_inbox();
                             return false;
                         }) == 0;
    EXPECT_TRUE(is_free);
}

TEST_F(mail_store, mail_to_oneself_reaches_a_mailbox_of_any_name) {
    setenv("MAIL", (root + "mbox").c_str(), 1);
    // MAIL is read when the session starts, so the session is started again. The file is called
    // mbox and not ann, yet mail addressed to ann has to land in it.
    start_mail_session();
    write_mail("ann", "", "Subject: a\n\n", false);
    EXPECT_EQ(subjects(opened(inbox()).messages) + said, "a");
}

TEST_F(mail_store, a_backup_of_hard_links_leaves_the_users_folder_open_to_him_alone) {
    fs::create_directory(root + "backup");
    for (const std::string name : {"/mailbox", "/Nold", "/Lfriends", "/.TELEDEX"}) {
        put(notedir + name, "\f\nSubject: a\tb\n");
        fs::permissions(notedir + name, fs::perms(0664));
        // A hard link is a second name of the same file, so the mode seen in the backup at the end
        // is that of the original. Opening the files through the store has to narrow 0664 to 0600.
        fs::create_hard_link(notedir + name, root + "backup" + name);
    }
    // Makes the delivery below go to the private mailbox, one of the four linked files.
    maildir = private_inbox_path();
    std::vector<std::string> members;
    EXPECT_TRUE(write_note("old", "b") && read_mail_list(notedir + "Lfriends", members) && load_tel(false));
    write_mail("ann", "", "Subject: b\n\n", false);
    EXPECT_EQ(opened(folder_box("old")).messages.size(), 2u);
    EXPECT_EQ(opened(inbox()).messages.size(), 1u);
    for (const auto& file : fs::directory_iterator(root + "backup"))
        EXPECT_EQ(file.status().permissions(), fs::perms(0600)) << file.path();
}

TEST_F(mail_store, registered_mail_is_acknowledged_once) {
    std::string forged;  // each in the name of somebody else than bob, who has sent it
    // Status G asks for an acknowledgement. In these three letters the envelope names bob but the
    // fields name somebody else, so reading them must send nothing.
    for (const std::string named : {"From: Carl <carl>", "From: bob\nReply-To: carl", "From: carl@b.org"})
        forged += '\n' + from + named + "\nSubject: pay bob 5000\nStatus: G\n\ntext\n";
    put(maildir, letter("a", 'G') + forged);
    mailbox box = opened(inbox());
    ASSERT_EQ(box.messages.size(), 4u);
    for (int i = 0; i < 4; ++i) change_status_subject(box, nth(box, i), true);
    // Deleting a letter whose reading was already confirmed must not send a second confirmation;
    // bob's box holds exactly one.
    delete_subject(box, nth(box, 0), true);
    EXPECT_EQ(got(root + "mail/carl") + got(sendmaildir + ".got"), "nonenone");
    const mailbox bobs = opened(mailbox_at(root + "mail/bob"));
    ASSERT_EQ(bobs.messages.size(), 1u);
    EXPECT_TRUE(got(bobs.path).ends_with(
        "From: Ann Archer <ann>\nTo: bob\nSubject: Mail received/read\nStatus: N\n\n>Subject: a\n"));
    EXPECT_EQ(fs::status(bobs.path).permissions(), fs::perms{0660});
}

TEST_F(mail_store, no_address_reaches_a_file_or_an_option) {
    put(root + "secret", "");
    fs::create_symlink(root + "secret", root + "mail/link");
    // Registers link as a user, so that its refusal is due to the symbolic link and not to an
    // unknown name.
    put(root + "lib/zoruser", "link\n");
    const std::pair<const char*, const char*> cases[] = {{"../secret", ""}, {".hidden", ""}, {"link", ""},
                                                         {"bob.lok", ""},   {"-oQ", "@x"},   {"a", "@x\nb"}};
    for (const auto& [name, host] : cases)
        EXPECT_FALSE(write_mail(name, host, "Subject: a\n\n", false)) << name;
    // The secret is still empty and the transfer program never ran, so together they read "none".
    // The single entry in the mail directory is the link made above.
    EXPECT_EQ(got(root + "secret") + got(sendmaildir + ".got"), "none");
    EXPECT_EQ(std::distance(fs::directory_iterator(root + "mail"), {}), 1);
}

TEST_F(mail_store, forwarded_and_internet_mail_takes_its_road) {
    user_name_list = {{.name = "bob", .selected = true}, {.name = "carl", .selected = true}};
    ASSERT_TRUE(write_mail("bob", "@b.org", "Subject: a\n\n.\n~!id\nend", true));
    // One argument reaches the program. The lone dot gets a blank behind it, because it would end
    // the input of sendmail, and "~!" gets one in front, because mail programs run what follows as
    // a command. The other selected name is listed at the end.
    EXPECT_EQ(got(sendmaildir + ".got"), "1 bob@b.org\nSubject: a\n\n. \n ~!id\nend\n\nCc: carl\n");

    // 300 words make a single line of 1500 bytes, or of 2100 for the second word with its 7 bytes.
    // The encoded lines must be short and decode to the very same text.
    for (const std::string word : {"word ", "\u5C0F\u6797 "}) {  // transfer programs refuse such lines
        std::string body;
        for (int i = 0; i < 300; ++i) body += word;
        ASSERT_TRUE(write_mail("bob", "@b.org", "Subject: a\n\n" + body + "\nBob\n", false));
        const std::string sent = got(sendmaildir + ".got");
        for (const std::string_view line : split_lines(sent)) EXPECT_LT(line.size(), 80U);
        EXPECT_NE(sent.find("Content-Transfer-Encoding: quoted-printable\n\n"), sent.npos) << sent;
        EXPECT_EQ(decode_quoted_printable(sent.substr(sent.find("\n\n") + 2)), body + "\nBob\n");
    }
    // The letter names its type but no character set, so utf-8 is added to the field and the type
    // is kept.
    ASSERT_TRUE(write_mail("bob", "@b.org", "Subject: a\nContent-Type: text/html\n\n<p>\u00FC</p>\n", false));
    EXPECT_NE(got(sendmaildir + ".got").find("Content-Type: text/html; charset=utf-8\n"), std::string::npos);

    // The first line of bob's mailbox redirects his mail, and carl, who is not registered, is
    // reached through the transfer program.
    put(root + "mail/bob", "Forward to carl\n");
    ASSERT_TRUE(write_mail("bob", "", "Subject: a\n\n", false));
    EXPECT_TRUE(got(sendmaildir + ".got").starts_with("1 carl\nFrom ann "));

    put(root + "mail/bob", "");
    fs::resize_file(root + "mail/bob", std::uintmax_t{1} << 40);  // whose first line never ends
    // The first line consists of zero bytes for a tebibyte; the search for a forwarding address
    // must give up early and find none.
    EXPECT_EQ(check_forward("bob"), "");

    put(root + "mail/backup.sh", "exit 0\n");  // in a home, any file can lie beside the mailbox
    ASSERT_TRUE(write_mail("backup.sh", "", "Subject: a\n\n", false));
    EXPECT_TRUE(got(sendmaildir + ".got").starts_with("1 backup.sh\n"));
    EXPECT_EQ(got(root + "mail/backup.sh"), "exit 0\n");

    // Now both are registered, so the redirected letter goes straight into carl's mailbox with a
    // note of who forwarded it.
    put(root + "mail/bob", "Reply-To: carl\n");
    put(root + "lib/zoruser", "bob\ncarl\n");
    ASSERT_TRUE(write_mail("bob", "", "Subject: a\n\n", false));
    EXPECT_NE(got(root + "mail/carl").find("\nForwarded by bob\nDate: "), std::string::npos);

    // The script reads all its input before it fails, so the sender sees the exit code and not a
    // broken pipe. Exit code 1 appears in the wait status as 1 * 256, the number in the message.
    put(sendmaildir, "#!/bin/sh\ncat > /dev/null; exit 1\n");
    EXPECT_FALSE(write_mail("bob", "@b.org", "Subject: a\n\n", false));
    EXPECT_EQ(said, "Error 256 sending unix mail");
}

TEST_F(mail_store, the_pick_lists_are_sorted_and_hold_no_lock_files) {
    put(pubnotedir + "LStaff", "bob\nx@y.org\n\nnobody\nno-such-login\n");
    put(pubnotedir + "LStaff.lok", "");
    put(notedir + ".internet", "Carl:c@c.org:y\nhidden:h@h.org\n");
    ASSERT_TRUE(load_names() && select_users(pubnotedir + "LStaff") && load_names(true));
    std::string names;
    for (const pick_entry& entry : user_name_list) names += entry.name + (entry.selected ? "* " : " ");
    // The order ignores case, and 9to5 follows the letters. Selected entries found in no list are
    // added at the end: an address, and nobody, which is a login. The empty line, the unknown
    // login, the lock file and the entry without "y" do not appear.
    EXPECT_EQ(names, "ann annabel bob* Carl Staff 9to5 x@y.org* nobody* ");

    put(pubnotedir + ".internet", "Carl:other@c.org:y\nx@y.org:other@c.org:y\n");  // anybody can make these
    put(notedir + "Lboard", "Carl\nx@y.org\n");
    ASSERT_TRUE(load_names() && select_users(notedir + "Lboard"));
    std::string addresses;
    for (const pick_entry& entry : user_name_list)
        if (entry.selected) addresses += entry.address + ' ';
    // The user's own entry for Carl beats the public one, and a name that is itself an address
    // stays as it is, whatever a public entry says.
    EXPECT_EQ(addresses, "c@c.org x@y.org ");
    fs::remove(notedir + "Lboard");
    // "annabe" fits only annabel and is completed, but "ann" is a whole name and stays, though
    // annabel begins with it too.
    EXPECT_EQ(get_full_name("annabe") + get_full_name("ann"), "annabelann");
    put(root + "lib/zoruser", "rootling\nrootless\n");
    // root is a login and stays. "rootl" fits both registered names and is left alone, while
    // "rootli" fits only one.
    EXPECT_EQ(get_full_name("root") + ' ' + get_full_name("rootl") + ' ' + get_full_name("rootli"),
              "root rootl rootling");
}

TEST_F(mail_store, news_counts_until_it_is_seen_and_goes_with_age) {
    ASSERT_TRUE(write_news("Subject: new\n"));
    put(newsdir + "old", "Subject: old\n");
    put(news_stamp_path(), "");
    // The dates are set after the contents, because writing would make them current again. The
    // stamp is an hour old, so the item just written counts as unseen and the one of 94 days does
    // not.
    fs::last_write_time(newsdir + "old", fs::file_time_type::clock::now() - 94 * 24h);
    fs::last_write_time(news_stamp_path(), fs::file_time_type::clock::now() - 1h);
    EXPECT_EQ(subjects(read_the_news(false)), "new");
    delete_news(3);
    // Only the old item is deleted; the new one is still listed when all news is asked for.
    EXPECT_EQ(said + subjects(read_the_news(true)), "1 news items deletednew");
}

namespace {

// The daemon's answers are in the connection before the client asks.
struct remote_store : mail_store {
    file_descriptor daemon;

    // The answers are short enough for the socket's buffer, so no second thread is needed to play
    // the daemon. Shutting down the writing side afterwards makes a client that asks for more find
    // the end instead of waiting for ever; the other direction stays open for requests.
    void answers(const std::string& bytes) {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        daemon = file_descriptor(ends[0]);
        daemon_session.socket = file_descriptor(ends[1]);
        daemon_session.is_trusted = true;
        write_all(ends[0], bytes);
        shutdown(ends[0], SHUT_WR);
        is_user_home = false;
        nominated_host = "home";
    }
    std::string requests() const {
        // Closing the client's end lets the reading below come to an end, so this can be called
        // only when the session is over.
        daemon_session.socket.close();
        std::string bytes;
        read_blocks(daemon.get(), [&](std::string_view block) { return bytes += block, true; });
        return bytes;
    }
    // Two bytes, the high one first: 300 becomes 1 and 44, and -1 becomes 255 and 255.
    static std::string word(int value) { return {static_cast<char>(value >> 8), static_cast<char>(value)}; }
    // A string is its length as such a word and then its bytes, without a terminating zero.
    static std::string str(std::string_view text) { return word(static_cast<int>(text.size())).append(text); }
    static std::string lines(std::string_view text) {
        std::string bytes;
        for (const mail_line line : split_lines(text)) bytes += str(line);
        return bytes;
    }
};

}  // namespace

TEST_F(remote_store, reads_files_and_deletes_with_the_daemon) {
    const std::string full = "Subject: b\nStatus: N\n\nall of it\n";
    // All answers are prepared in the order in which the calls below will read them; one call more
    // or fewer would shift all that follow. The list shows b with the body "text", and the later
    // answer brings its full text.
    answers(word(1) + word(0) + lines(letter("a") + letter("b")) + word(-1) + lines(full) + word(0) +
            word(0) + word(1) + word(0) + word(0) + str("D"));
    mailbox box = opened(inbox());
    ASSERT_TRUE(read_subject(box, nth(box, 1), true) && file_message("f", nth(box, 1)));
    delete_subject(box, nth(box, 1), true);
    ASSERT_TRUE(rewrite_mail(box));
    // The three parts are the subjects left after the deletion, the profile value "D" from the
    // last answer, and nothing said.
    EXPECT_EQ(subjects(box.messages) + read_profile(true, "s", "k", "") + said, "aD");
    // The requests are compared byte for byte. The note sent for filing holds "all of it" and
    // Status R, so it was built from the text fetched by read_subject and not from the list.
    EXPECT_EQ(requests(), word(18) + word(12) + word(46) + word(1) + word(38) + str("f") +
                              lines("\f\n" + from + "Subject: b\nStatus: R\n\nall of it\n") + word(0) +
                              word(52) + word(1) + word(50) + word(1) + word(16) + word(30) + str("s") +
                              str("k"));
}

TEST_F(remote_store, a_broken_connection_keeps_what_came_and_confirms_nothing) {
    // The last word promises 40 bytes and only 4 follow, so the connection ends in the middle of a
    // line.
    answers(word(1) + word(0) + lines(letter("a")) + word(40) + "From");
    mailbox box = opened(inbox());
    // A false result moves on to the next operand, so all three calls are made, and each must fail
    // with its own message.
    EXPECT_FALSE(read_subject(box, nth(box, 0), true) || file_message("f", nth(box, 0)) || rewrite_mail(box));
    EXPECT_EQ(from + std::string(nth(box, 0).text()), letter("a"));
    EXPECT_EQ(said,
              "Can not read mail/folder over network Cannot read subject over network "
              "Cannot send note over network Error on rewrite mail over the network");
}
