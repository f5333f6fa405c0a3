/*
 * Runs whole print jobs against a small installation in a directory of its own and compares what
 * reaches the file `paper`, or the words that a fake spooler was called with, with the expected
 * text. Each test describes the printer "p" through `define`, which writes both lib files anew,
 * and then goes through print_set, print_fmt and print_end, often by way of `printed`. The
 * messages shown to the user are collected and compared as well. The jobs run as a batch at
 * security level 5, so that nobody is asked anything. Relative names work because the fixture
 * makes its directory the current one.
 */
#include "spool/printing/printing.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <sstream>

#include "lib/descriptor.h"
#include "lib/lock_wait.h"
#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "spool/form_types.h"
#include "spool/printing/internal.h"
#include "tests/support/installation_fixture.h"

namespace fs = std::filesystem;
using namespace std::string_literals;

namespace {

// The printer "p" is the file `paper`, unless a test says more of it.
struct printing : installation {
    scoped_value<std::uint8_t> batch{_batched, 1};
    scoped_value<int> level{security, 5};

    void SetUp() override {
        installation::SetUp();
        fs::current_path(directory);
        define("dev=paper", "");
    }
    // A test that stopped at a failed assertion may leave a job behind. It is abandoned while its
    // directory is still the current one, and the directory is left before the base fixture ends.
    void TearDown() override {
        print_abort(false);
        fs::current_path("/");
        installation::TearDown();
    }
    // Also empties `paper` and the messages, so that each case of a table starts afresh. The type
    // is written "Kind" and the entry "kind": the lookup must not depend on case.
    void define(const std::string& printer, const std::string& description) {
        write_file("lib/printers", "p, type=Kind, " + printer + "\n");
        write_file("lib/printcap", "kind, lf=\\n, " + description + "\n");
        write_file("paper", "");
        messages.clear();
    }
    void write_script(const std::string& name, const std::string& body) {
        write_file(name, "#!/bin/sh\n" + body + "\n");
        chmod(name.c_str(), 0755);
    }
    // A file that is missing reads as an empty string, so it shows up as a failed comparison.
    static std::string contents(const std::string& name) {
        return (std::ostringstream() << std::ifstream(name).rdbuf()).str();
    }
    // Asks for "P" although the entry is "p", as names of printers are lowered. print_fmt may also
    // give print_range_done, which is no failure, hence the comparison with -1.
    static std::string printed(const std::string& report, const print_options& options = {}) {
        EXPECT_EQ(print_set_ex("P", options), 0);
        EXPECT_NE(print_fmt(report), -1);
        EXPECT_EQ(print_end(1), 0);
        return contents("paper");
    }
};

}  // namespace

// Each row has an entry of lib/printcap, a report and the paper. Without a bold string the letters
// are struck again: "abc" with a bold b gives the line, a return and " b " twice more. An empty
// bold string counts as present, so nothing is overprinted.
TEST_F(printing, codes_become_what_the_printer_understands) {
    const struct {
        const char* description;
        std::string report, paper;
    } cases[] = {
        {"", "\x85-\x81\xE9\3\7\t\r\4x\x82\n", "-----\xE9\7\t\n\n"},
        {"", "\x10\x83\x1C\x11\x19\x1B\7\n", "+---+|++\n"},
        {"acs=lAkBmCjDwEvFtGuHnIxJqK", "\x10\x11\x12\x13\x14\x15\x16\x17\x18\x19\x1A\x1C\n",
         "ABCDEFGHIJKK\n"},
        {"", "a\1\202b\1\200c\nd\n", "abc\r b \r b \nd\n"},
        {"", "a\1\203\202b\1\200\x19\x82\n", "abb|\r bb \r bb \r __ \n\n"},
        {"", "\1\201a\nb\0c\n"s, "a\r_\nbc\r_ \n"},
        {"bold=\"\"", "\1\202a\n", "a\n"},
        {"bold=[, bold0=], und=<, und0=>", "\1\203a\1\201b\n", ">]<[a]b\n>"},
        {"italic=/, italic0=|, sgr0=0", "\1\204a\1\204b\1\200\n", "0|0/ab0|\n0"},
        {"font0=F, font2=G%p2%d", "\2C\1\200a\2A\1\200b\n", "FG0aFb\nF"},
        {"sgr=(%p4%d%p6%d)", "\1\206a\n", "(00)(11)a\n(00)"},
    };
    for (const auto& [description, report, paper] : cases) {
        // no_ff keeps the form feed at the end of the job out of the expected texts.
        define("dev=paper, no_ff", description);
        EXPECT_EQ(printed(report), paper) << description;
    }
}

TEST_F(printing, an_underline_stands_below_letters_of_any_width) {
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    std::string report;
    // Puts \201 before each byte of a letter beyond ASCII, as a high byte alone would be read as a
    // code. The \201 that is already there belongs to the underline code and stays as it is.
    for (const char byte : "\u65E5u\u0308 \1\201\u672CT\n"s)
        report += byte < 0 && byte != '\201' ? std::string{'\201', byte} : std::string(1, byte);
    // The blanks below the line count columns, not bytes: 2 for the wide letter, 1 for u with its
    // combining mark and 1 for the space make 4. The underlined wide letter and T take 2 + 1 = 3
    // underscores.
    EXPECT_EQ(printed(report), "\u65E5u\u0308 \u672CT\r    ___\n\f");
}

// A depth of 3 fills pages with line ends: "a" gets two more, and "b", "c" one more. A depth of -2
// adds nothing between the lines, and the job ends with one form feed. With the form string and
// depth 2, two lines fill the page, so the \f behind them sends nothing.
TEST_F(printing, pages_end_as_the_paper_needs_it) {
    const struct {
        const char *printer, *description;
        int depth;
        const char *report, *paper;
    } cases[] = {
        {"", "", 0, "a\n\fb\n", "a\n\fb\n\f"},
        {"", "", 3, "a\n\fb\nc\n", "a\n\n\nb\nc\n\n"},
        {"def_length#2", "", 0, "a\n\f", "a\n\n"},
        {"", "form=%p1%dx%p2%d;, ff=F", 2, "a\nb\n\fc\n", "2x80;a\nb\nc\nF"},
        {"", "sheet_feed", 1, "a\n\f", "a\n\f"},
        {"no-ff", "", 0, "a\n", "a\n"},
        {"", "", -2, "a\nb\nc\n", "a\nb\nc\n\f"},
    };
    for (const auto& [printer, description, depth, report, paper] : cases) {
        define("dev=paper, "s + printer, description);
        EXPECT_EQ(printed(report, {.depth = depth, .width = 80}), paper) << report;
    }
}

TEST_F(printing, a_range_of_pages_comes_with_what_prepares_the_printer) {
    write_file("letterhead", "HEAD");
    define("dev=paper, form=letterhead", "is1=I, rs1=R, home=H, bold=[");
    // Skips two pages and prints two. Page 2 is not printed, but the bold it turns on must still
    // be in force on page 3, which is why "[" stands before the 3.
    ASSERT_EQ(print_set("p", 0, 0, 2, 2), 0);
    EXPECT_EQ(print_fmt(std::string(2000, 'x') + "\n\f\1\2022\n\f3\n\f4\n"), 0);
    // The form feed ends page 4, the last one wanted. From then on each line gives
    // print_range_done, and print_end still succeeds.
    EXPECT_EQ(print_fmt("\f5\n"), print_range_done);
    EXPECT_EQ(print_fmt("6\n"), print_range_done);
    EXPECT_EQ(print_end(1), 0);
    EXPECT_EQ(contents("paper"), "IHEADH[3\n\fHEAD[H4\n\fR");

    define("dev=paper", "is1=I, rs1=R");
    // With depth -2 the five lines make the pages a b, c d and e; skipping one and printing one
    // leaves c and d.
    EXPECT_EQ(printed("a\nb\nc\nd\ne\n", {.depth = -2, .pages_to_skip = 1, .pages_to_print = 1}), "Ic\nd\nR");
    write_file("paper", "");
    // A job whose pages are all skipped still sends the strings for its start and its end.
    EXPECT_EQ(printed("a\n\fb\n", {.pages_to_skip = 5}), "IR");
}

// The report has two pages and the forms file is due on both, but the job goes on without it and
// complains once.
TEST_F(printing, a_missing_forms_file_is_reported_once) {
    EXPECT_EQ(printed("a\n\fb\n", {.forms_file = "none"}), "a\n\fb\n\f");
    EXPECT_EQ(messages, std::vector{"PRINTERS: can't open forms file 'none' (errno=2)"s});
}

TEST_F(printing, printers_that_cant_be_used_say_why) {
    const struct {
        const char *name, *printer, *message;
    } cases[] = {
        {"q", "dev=paper", "PRINTERS: Can't find entry for 'q'"},
        {"p", "leave", "PRINTERS: no device or system name for 'p'"},
        {"p", "dev=paper, security#12", "Sorry, level 9 security required for printer 'p'"},
        {"p", "dev=no/paper, lock=lock", "Can't open printer device 'no/paper' (errno=2)"},
        {"p", "dev=paper, lock=no/lock", "Can't create printer lock file 'no/lock' (errno=2)"},
        {"p", "dev=slave", "Can't open printer device 'slave' (errno=19)"},
        {"p", "dev=unread", "Can't open printer device 'unread' (errno=6)"},
    };
    const scoped_value pause(device_lock_pause, std::chrono::milliseconds(1));
    // A pipe without a reader: opening it has to fail at once with errno 6 and must not wait for a
    // reader.
    ASSERT_EQ(mkfifo("unread", 0600), 0);
    for (const auto& [name, printer, message] : cases) {
        define(printer, "");
        EXPECT_EQ(print_set(name, 0, 0), -1);
        EXPECT_EQ(messages, std::vector<std::string>{message});
        // The row with dev=no/paper takes the lock before the device fails to open, so the lock
        // has to be given back.
        EXPECT_FALSE(fs::exists("lock"));
    }
}

// Writing to /dev/full fails with errno 28. The lock must go as soon as the job is abandoned, not
// at print_end, and the later calls fail without a second message.
TEST_F(printing, a_job_that_cant_be_written_fails_to_its_end) {
    define("dev=/dev/full, lock=lock", "");
    ASSERT_EQ(print_set("p", 0, 0), 0);
    EXPECT_EQ(print_fmt("a\n\f"), -1);
    EXPECT_FALSE(fs::exists("lock"));
    EXPECT_EQ(print_fmt("b\n"), -1);
    EXPECT_EQ(print_end(1), -1);
    EXPECT_EQ(messages, std::vector{"Error writing to print file/device '/dev/full' (errno=28)"s});
}

TEST_F(printing, a_job_fails_when_the_reader_of_its_pipe_has_gone) {
    ASSERT_EQ(mkfifo("left", 0600), 0);
    // O_NONBLOCK lets the reader open the pipe before there is a writer. The job needs this reader
    // to open its device; once it is closed, writing gives errno 32, and the signal that goes with
    // it must not end the program.
    file_descriptor reader("left", O_RDONLY | O_NONBLOCK);
    define("dev=left", "");
    ASSERT_EQ(print_set("p", 0, 0), 0);
    reader.close();
    EXPECT_EQ(print_fmt("a\n\f"), -1);
    EXPECT_EQ(messages, std::vector{"Error writing to print file/device 'left' (errno=32)"s});
}

TEST_F(printing, a_locked_device_is_left_to_the_job_that_has_it) {
    const scoped_value pause(device_lock_pause, std::chrono::milliseconds(1));
    define("dev=paper, lock=lock", "");
    ASSERT_EQ(print_set("p", 0, 0), 0);
    // The saved job stays current, so the next line still goes to it. The second print_set then
    // fails on the lock, and its failure must not remove the lock of the first job.
    print_pc* first = print_save_pc();
    print_fmt("a\n");
    EXPECT_EQ(print_set("p", 0, 0), -1);
    EXPECT_TRUE(fs::exists("lock"));
    ASSERT_EQ(print_set_pc(first), 0);
    print_fmt("b\n");
    EXPECT_EQ(print_end(1), 0);
    print_free_pc(first);
    EXPECT_FALSE(fs::exists("lock"));
    // Both lines arrive in one job with one form feed, so the attempt in between has left nothing
    // on the paper.
    EXPECT_EQ(contents("paper"), "a\nb\n\f");
    EXPECT_EQ(print_get_pc(), nullptr);
}

TEST_F(printing, the_lock_of_a_killed_job_is_taken_over_but_not_one_made_by_hand) {
    const scoped_value pause(device_lock_pause, std::chrono::milliseconds(1));
    define("dev=paper, lock=lock", "");
    const pid_t killed = fork();
    // _exit ends the child without print_end or any cleaning up, so its lock file stays behind.
    // The strict umask shows that the lock is made readable for other users all the same.
    if (killed == 0) umask(077), _exit(print_set("p", 0, 0));
    waitpid(killed, nullptr, 0);
    ASSERT_EQ(fs::status("lock").permissions(), fs::perms{0644}) << "another user may find it";
    ASSERT_EQ(print_set("p", 0, 0), 0);
    EXPECT_EQ(print_end(1), 0);
    EXPECT_FALSE(fs::exists("lock"));

    // No program holds this file, and it has text of its own, so it must not be taken for the
    // remains of a dead job.
    std::ofstream("lock") << "the ribbon is being changed\n";
    EXPECT_EQ(print_set("p", 0, 0), -1);
    EXPECT_TRUE(fs::exists("lock"));
}

TEST_F(printing, the_spooler_gets_queue_file_and_copies) {
    write_script("bin/spooler", "cat \"$2\" > paper; printf %s \"$2\" > name; echo \"$1|$3|$4\" > words");
    for (const bool leave : {false, true}) {
        // The queue's name holds a blank and must stay in one word. $$1 comes out as $1, and $x,
        // which names no value, is left as it is.
        define("sysname=\"two words\", lpr=spooler -d$0\\t$1 $2 $$1$x, "s + (leave ? "leave" : ""), "");
        ASSERT_EQ(print_set("p", 0, 0), 0);
        print_fmt("a\n");
        EXPECT_EQ(print_end(0), 0);
        EXPECT_EQ(contents("paper"), "a\n\f");
        EXPECT_EQ(contents("words"), "-dtwo words|1|$1$x\n");
        // With leave the spooler reads the file later, so it lies in the common directory and is
        // still there to remove. Without it the file was private and is gone once print_end
        // returns.
        EXPECT_EQ(fs::path(contents("name")).parent_path(), leave ? get_tmp_dir() : private_tmp_dir());
        EXPECT_EQ(fs::remove(contents("name")), leave);
    }
}

TEST_F(printing, the_only_copy_is_kept_when_the_spooler_fails) {
    for (const auto& [spooler, message] : {std::pair("false", "Error printing file (status 1)"),
                                           {"./none", "Can't run line printer spooler './none'"},
                                           {"\" \"", "Empty printer spooler command line - can't print"}})
        for (const bool only_copy : {false, true}) {
            define("lpr="s + spooler, "");
            ASSERT_EQ(print_set("p", 0, 0), 0);
            // The name is fetched while the job is current, as print_end finishes it.
            const std::string file = print_get_pc()->path;
            EXPECT_EQ(print_end(1, only_copy), -1);
            EXPECT_EQ(messages.at(0), message);
            EXPECT_EQ(messages.back() == "The report is kept in '" + file + "'", only_copy);
            EXPECT_EQ(fs::remove(file), only_copy);
        }
}

TEST_F(printing, the_usual_spooler_gets_five_minutes) {
    write_script("bin/timeout", "echo \"$1 $2 $3\" > words; exit 124");
    define("sysname=q", "");
    const std::string path = getenv("PATH");
    setenv("PATH", ("bin:" + path).c_str(), 1);
    ASSERT_EQ(print_set("p", 0, 0), 0);
    EXPECT_EQ(print_end(1), -1);
    setenv("PATH", path.c_str(), 1);
    EXPECT_EQ(messages, std::vector{"Error printing file (status 124)"s});
    EXPECT_EQ(contents("words"), "--foreground 300 lp\n");
}

TEST_F(printing, the_first_job_records_the_stationery_and_a_batch_run_leaves_it) {
    write_file("lib/formtype", "");
    const file_descriptor other_user("lib/formtype", O_RDONLY);
    ASSERT_EQ(flock(other_user.get(), LOCK_SH), 0);  // whose lock keeps nobody from printing
    // With a patience of an hour, a job that waited for the other user's lock would hang the test.
    const scoped_value<std::chrono::milliseconds> patience(lock_patience, std::chrono::hours(1));
    printed("", {.form_type = "Invoice"});
    printed("");
    // The second job names no form type, which differs from "Invoice", but in a batch run the
    // record stays.
    EXPECT_EQ(read_form_type("paper").form_type, "Invoice");
}

TEST_F(printing, xml_reports_go_to_the_converter_of_their_printer) {
    write_script("bin/zorxmlprint", "echo print \"$@\" > words");
    write_script("bin/zorxmlspool", "echo spool \"$@\" > words; exit 1");
    EXPECT_EQ(print_xml("r.xml", "P", "", 0, 0, 0), 0);
    // Pages and copies of 0 are left out of the words, and the printer's name arrives in lower
    // case.
    EXPECT_EQ(contents("words"), "print r.xml p\n");

    define("sysname=q, xml-spool=host", "");
    EXPECT_EQ(print_xml("r.xml", "p", "", 2, 3, 4), -1);
    EXPECT_EQ(contents("words"), "spool -P q -c 4 -f 2 -t 3 host r.xml\n");
    EXPECT_EQ(print_xml("r.xml", "", "", 0, 0, 0), -1);
    EXPECT_EQ(print_xml("r.xml", "slave", "", 0, 0, 0), -1);
    EXPECT_EQ(messages, (std::vector{"Error printing file (status 1)"s,
                                     "No printer queue name (sysname) defined - can't print"s,
                                     "ZORCLIENT is required for slave/workstation printing."s}));
}
