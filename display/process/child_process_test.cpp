/*
 * Runs real programs and small shell scripts, then checks their wait statuses, what they wrote and
 * what reached the test screen. Each test has a fresh directory: scripts are written into it, and
 * their output is read back from its file "out". Screen tests put the keys into `script` before
 * they start a child, and look at `seen` afterwards. The last test changes the user ids of the
 * test process itself and must put them back.
 */
#include "display/process/child_process.h"

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "lib/site/paths.h"
#include "tests/support/test_screen.h"

namespace {

class children : public test_screen {
  protected:
    std::filesystem::path folder;

    void SetUp() override {
        test_screen::SetUp();
        folder = testing::TempDir() + "children" + std::to_string(getpid());
        std::filesystem::create_directory(folder);
    }
    void TearDown() override {
        std::filesystem::remove_all(folder);
        test_screen::TearDown();
    }
    std::string program(const std::string& name, const std::string& text, bool executable = true) const {
        const std::string path = folder / name;
        std::ofstream(path) << text;
        // Without any execute bit the file is refused even to root.
        chmod(path.c_str(), executable ? 0700 : 0600);
        return path;
    }
    std::string written() const {
        std::ifstream file(folder / "out");
        return {std::istreambuf_iterator<char>(file), {}};
    }
};

}  // namespace

TEST_F(children, run_programs_and_scripts_of_any_kind) {
    const std::string out = folder / "out";
    // A script sees its path as $0, not the "name" passed as first argument. Status 3 can't be
    // mistaken for success or a failed start.
    const std::string body = "echo \"$0 $1\" > '" + out + "'\nexit 3\n";
    const std::string scripts[] = {program("plain", body), program("headed", "#! /bin/sh\n" + body),
                                   program("lost", "#!/no/such/shell\n" + body)};
    for (const std::string& script_path : scripts) {
        const int status = fexecw(script_path, {"name", "argument with blanks"});
        EXPECT_EQ(WEXITSTATUS(status), 3) << script_path;
        EXPECT_EQ(written(), script_path + " argument with blanks\n");
    }
    EXPECT_EQ(WEXITSTATUS(fexecw("sh", {"sh", "-c", "exit 5"})), 5);
    EXPECT_EQ(fexecw(program("text", "x", false), {"text"}), -1);
    EXPECT_EQ(fexecw("no-such-program", {"x"}), -1);
    const arg_vector variables = {"SHOWN=here"};
    // The child gets these variables alone, but `sh` is still looked up along this process's PATH.
    EXPECT_EQ(WEXITSTATUS(fexecw("sh", {"sh", "-c", "test $SHOWN = here"}, &variables)), 0);
    EXPECT_EQ(overlay("no-such-program", {"x"}), -1);
}

TEST_F(children, get_the_screen_and_give_it_back) {
    init_disp_int();
    EXPECT_EQ(WEXITSTATUS(do_child({"sh", "-c", "exit 4"})), 4);
    EXPECT_GT(redraws, 0);
    // Answers the ackmsg that follows the error message.
    script = {di_key_enter};
    EXPECT_EQ(do_child({"no-such-program"}), -1);
    bool told = false;
    for (const std::string& shown : seen)
        told |= shown.find("Can't execute 'no-such-program'") != std::string::npos;
    EXPECT_TRUE(told);
}

TEST_F(children, show_their_output_page_by_page) {
    init_disp_int();
    // With SIGCHLD ignored the system keeps no status to wait for, yet the 2 must arrive.
    std::signal(SIGCHLD, SIG_IGN);  // as the program may have been started
    script = {di_key_enter, 'x', di_key_enter, di_key_enter};
    // The printf writes 99 zeros and a 7 without a line feed; a row of 60 columns holds just
    // zeros.
    EXPECT_EQ(WEXITSTATUS(run_child({"sh", "-c", "seq 1 12; printf '%0100d' 7; exit 2"}, 6, 60, 0, 0, 0)), 2);
    EXPECT_EQ(trimmed(seen[0]), "11");
    EXPECT_EQ(trimmed(seen[2]), std::string(60, '0'));
    EXPECT_NE(seen[5].find("PRESS <ENTER>"), std::string::npos);
    EXPECT_EQ(line(0), "");

    // Nothing written: nothing asked.
    EXPECT_EQ(run_child({"true"}, 6, 60, 0, 0, -1), 0);
    // `yes` never ends by itself, so only the cancel key finishes this run.
    script = {di_key_cancel};
    run_child({"yes"}, 6, 60, 0, 0, 1);
}

// As in a program whose file has the set-user-id bit.
TEST_F(children, lose_raised_rights_unless_they_are_the_installations) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can raise his rights";
    constexpr uid_t nobody = 65534;
    const std::string in_bin = std::exchange(talvenbin, "/nowhere/");
    // With -p the shell keeps its raised id; the status is 0 when raised and 1 when not.
    const arg_vector is_raised = {"sh", "-p", "-c", "test $(id -u) = 0"};
    // Real id nobody, effective and saved id root: the saved one allows the way back below.
    ASSERT_EQ(setresuid(nobody, 0, 0), 0);
    EXPECT_EQ(WEXITSTATUS(fexecw("sh", is_raised)), 1);
    EXPECT_EQ(fexecu("sh", is_raised), -1) << "the user's PATH chose the program";
    EXPECT_EQ(fexecu("/bin/sh", is_raised), 0);
    talvenbin = "/bin/";
    EXPECT_EQ(fexecu("sh", is_raised), 0);
    // Neither absolute nor a bare name, so it is refused although /bin/../bin/sh exists.
    EXPECT_EQ(fexecu("../bin/sh", is_raised), -1);
    talvenbin = in_bin;
    ASSERT_EQ(setresuid(0, 0, 0), 0);
}
