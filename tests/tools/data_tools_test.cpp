// What objfiles and zorcopy ask their user.
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "tests/support/screen_program.h"

namespace {

// Each test gets a firm of its own with a dictionary and one ISAM object, then works a program on
// a terminal by waiting for a text on the screen and typing what should follow. What the screen
// says is checked against the files that are left.
struct data_tools : testing::Test {
    screen_program firm;

    void SetUp() override {
        firm.run("zordict create firm");
        // The version becomes part of the file's name, so this object is kept in `ordersa`. The
        // field `gone` is there to be missing from version b later.
        define("FIELD gone PIC X", "a", "gone");
        firm.write_file("lines", "1|x\n2|y\n");
    }
    void define(const std::string& fields, const std::string& version, const std::string& record) {
        // This writes `main.op6` anew each time; a test that still needs the program of the
        // earlier version must copy it first.
        firm.compile("main", "FIELD nr PIC 99 " + fields +
                                 " OBJECT orders TYPE ISAM FILE \"orders\" VERSION \"" + version +
                                 "\" RECORD nr " + record +
                                 " END-RECORD KEY IS nr UNIQUE PROCEDURE main OPEN orders END-PROCEDURE");
        firm.run("zordict load firm main.op6");
    }
    void fill() { firm.run("zorcopy -bt -d firm - lines orders"); }
    terminal start(const std::string& command) const {
        // With `exec` the program takes the place of the shell, so a signal to the terminal's
        // process and the status at its end are the program's own.
        return terminal({"env", "-C", firm.directory, "sh", "-c", "exec $TALVEN/bin/" + command},
                        {.environment = {{"TALVEN", firm.installation}, {"ZORDICT", "firm"}}});
    }
    bool has(const std::string& name) const { return std::filesystem::exists(firm.directory / name); }
};

}  // namespace

TEST_F(data_tools, objfiles_creates_resets_and_deletes) {
    terminal user = start("objfiles");
    answer(user, "Name of object:", "nothing\r");
    // The first Enter closes the message. Capitals find the object that was defined in small
    // letters.
    answer(user, "Object not found in dictionary", "\rORDERS\r");
    answer(user, "(C)reate/reset?", "d\r");
    user.wait_for(" OK ");
    user.type("\rx\r");
    answer(user, "Answer 'C' or 'D' only", "\r\r");
    answer(user, "want to create the file?", "\r");
    answer(user, "created", "\r");
    EXPECT_TRUE(has("ordersa.idx"));
    // The records arrive while objfiles is still running, so the count that it shows next must be
    // read afresh.
    fill();
    user.type("orders\r");
    answer(user, "File exists ,total records = 2", "\r");  // Enter alone empties nothing
    answer(user, "2 records will be lost!", "\rorders\r");
    answer(user, "File exists ,total records = 2", "d\r");
    // While there are records, Enter alone deletes nothing: the count is still 2 afterwards. Once
    // the file is empty, the same key does delete it.
    answer(user, "want to delete the file?", "\rorders\r");
    answer(user, "File exists ,total records = 2", "\r");
    answer(user, "want to empty the file?", keys::left + "\r");
    answer(user, "ordersa' reset", "\rorders\r");
    answer(user, "File exists ,total records = 0", "d\r");
    answer(user, "want to delete the file?", "\r");
    answer(user, "deleted", "\r" + keys::cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_FALSE(has("ordersa.idx"));
}

// For recovery, also of a file that is named on this machine.
TEST_F(data_tools, objfiles_logs_whole_names) {
    firm.compile("own",
                 "FIELD nr PIC 99 OBJECT own TYPE ISAM FILE \":own\" RECORD nr END-RECORD KEY IS nr UNIQUE "
                 "PROCEDURE main OPEN own END-PROCEDURE");
    firm.run("zordict load firm own.op6 && : > log && printf 'logfile=log\\nlogging=yes\\n' > .zor_db");
    terminal user = start("objfiles -o own");
    answer(user, "(C)reate/reset?", "\r");
    answer(user, "want to create the file?", "\r");
    answer(user, "created", "\r" + keys::cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
    // The log is binary: each byte that can't be printed becomes a line break, which leaves the
    // names on lines of their own. A short name beside the whole one would be a second line and
    // fail the comparison.
    EXPECT_EQ(firm.run("tr -c '[:graph:]' '\\n' < log | grep 'own$' | sort -u"),
              (firm.directory / "own").string() + "\n");
}

TEST_F(data_tools, objfiles_refuses_level_7) {
    firm.run("sed -i s/:9:/:7:/ $TALVEN/lib/zoruser");
    terminal user = start("objfiles -o orders");
    answer(user, "You require level 8 security", "\r");
    EXPECT_EQ(user.wait_for_end(), 0);
}

TEST_F(data_tools, the_screen_print_key_works_here_too) {
    terminal user = start("objfiles");
    answer(user, "Name of object:", "\6");
    answer(user, "SPOOLED: Screen Print", "\r" + keys::cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
    // The quotes keep the shell from taking # for a comment, while the star outside them still
    // finds the file.
    EXPECT_NE(firm.run("cat '#P'*").find("Name of object:"), std::string::npos);
}

TEST_F(data_tools, zorcopy_asks_before_it_replaces_a_file) {
    fill();
    firm.write_file("lines", "3|z\n");
    terminal user = start("zorcopy - lines orders");
    // The key moves off the first choice, to the one that adds to the file: the old records 1 and
    // 2 must still be there beside 3.
    answer(user, "Data file present for object!", keys::right + "\r");
    answer(user, "' = 1", "\r");
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(firm.run("zorcopy -b -d firm orders - out > /dev/null; cat out"), "1|x\r\n2|y\r\n3|z\r\n");
}

TEST_F(data_tools, zorcopy_asks_before_it_removes_what_it_could_not_all_copy) {
    fill();
    firm.run("cp main.op6 old.op6");
    define("", "b", "");
    terminal stopped = start("zorcopy -y");
    stopped.wait_for("Remove old file");
    // What a clerk stored there would go with it.
    EXPECT_NE(firm.run("zorspl -b old 2>&1 || true").find("107"), std::string::npos);
    kill(stopped.process(), SIGTERM);
    answer(stopped, "Aborted by signal 15", "\r");
    EXPECT_EQ(stopped.wait_for_end(), 2);
    EXPECT_TRUE(has("ordersa.idx"));

    // Without the copy that the stopped run has left, the second run starts from the old file
    // again.
    firm.run("rm ordersb.*");
    terminal user = start("zorcopy -y");
    answer(user, "Remove old file", "y\r");
    answer(user, "Old version of data removed", "\r");
    answer(user, "Log file 'zorcopy.log' created", "\r");
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_FALSE(has("ordersa.idx"));
}

TEST_F(data_tools, zorcopy_offers_another_directory_when_the_disk_is_full) {
    if (geteuid() != 0 || std::system("unshare -m true") != 0)
        GTEST_SKIP() << "needs a file system of its own";
    fill();
    firm.run("mkdir small large");
    // The file system of 4k is mounted in a name space of its own and goes away with it. Copying
    // the shell there uses up the room before zorcopy starts. The directory `large` lies outside
    // that mount, so the test can see what is written to it.
    firm.write_file(
        "full", "mount -t tmpfs -o size=4k none small; cp /bin/sh small; $TALVEN/bin/zorcopy -x -w small");
    terminal user({"env", "-C", firm.directory, "unshare", "-m", "sh", "full"},
                  {.environment = {{"TALVEN", firm.installation}, {"ZORDICT", "firm"}}});
    answer(user, "enter new directory to write to", "y\r");
    answer(user, "Try again on another device", "y\r");
    answer(user, "removed", "nowhere\r");
    answer(user, "Directory 'nowhere' does not exist", "\rlarge\r");
    user.wait_until([&] { return has("large/ordersa.dif"); }, "the file in the other directory");
}
