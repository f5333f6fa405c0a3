/*
 * Puts the writing calls through real files in fresh temporary places, then reads back content and
 * mode. Obstacles come from the kernel: closed or sticky directories, a size limit, other user
 * ids, a pipe, a second process writing at the same time. What can't be undone, such as giving up
 * the super-user's id for good, happens in a child process; a changed effective id or umask is set
 * back, as later steps depend on it.
 */
#include "lib/new_file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "lib/file_contents.h"
#include "lib/held_file.h"

TEST(new_file, a_file_in_a_closed_directory_is_written_over_only_on_request_and_survives_a_full_disk) {
    std::string directory = "/tmp/new_fileXXXXXX";
    ASSERT_TRUE(mkdtemp(directory.data()));
    const std::string path = directory + "/kept";
    std::ofstream(path) << "as it was";
    chmod(path.c_str(), 0666);
    // No working file can be made beside it now, while its own mode still lets everybody write it.
    chmod(directory.c_str(), 0555);

    // As an ordinary user, whose files can't grow beyond a few bytes.
    const auto check = [&](auto write, const std::string& content, bool succeeds) {
        const auto attempt = [&] {
            constexpr uid_t nobody = 65534;
            // Room for "as it was" (9 bytes) and for "new", but not for 100 letters: adding the 91
            // newlines first hits the limit, and the file is cut back to 9.
            const rlimit little{20, 20};
            // Otherwise the signal would kill the child at the limit, and the failing write would
            // never return.
            std::signal(SIGXFSZ, SIG_IGN);
            if ((geteuid() == 0 && setuid(nobody) != 0) || setrlimit(RLIMIT_FSIZE, &little) != 0) _exit(2);
            // 1 stands for success here and 0 for failure, so the 2 of a failed preparation
            // matches neither.
            _exit(write(path, content, 0666));
        };
        EXPECT_EXIT(attempt(), testing::ExitedWithCode(succeeds), "");
        EXPECT_EQ(file_contents(path), succeeds ? content : "as it was");
    };
    check(replace_file, "new", false);
    check(replace_or_overwrite_file, std::string(100, 'x'), false);
    // Comes last, as the checks before it expect the old content.
    check(replace_or_overwrite_file, "new", true);

    chmod(directory.c_str(), 0700);
    std::filesystem::remove_all(directory);
}

// As a colleague does while the user changes his private text.
TEST(new_file, a_private_file_is_replaced_by_a_private_one_though_an_open_one_has_its_name) {
    std::string directory = "/tmp/new_fileXXXXXX";
    ASSERT_TRUE(mkdtemp(directory.data()));
    const std::string path = directory + "/pay";
    std::ofstream(path) << "earns 4711";
    chmod(path.c_str(), 0600);
    held_file read(path);
    std::filesystem::rename(path, directory + "/taken");
    std::ofstream(path) << "open";
    chmod(path.c_str(), 0666);
    EXPECT_TRUE(replace_held_file(read, "earns 4711 now"));
    // This takes the place of the first file, so the second call can get the mode 0600 only from
    // the file that the first call made and left in `read`.
    std::filesystem::rename(path, directory + "/taken");
    std::ofstream(path) << "open";
    EXPECT_TRUE(replace_held_file(read, "earns 4712"));
    struct stat now {};
    EXPECT_EQ(stat(path.c_str(), &now), 0);
    EXPECT_EQ(now.st_mode & 0777, 0600U);
    EXPECT_EQ(file_contents(path), "earns 4712");
    std::filesystem::remove_all(directory);
}

// In /tmp, where nothing can take its place.
TEST(new_file, no_output_goes_into_a_strangers_file_that_is_more_open_than_a_new_one) {
    if (geteuid() != 0) GTEST_SKIP() << "needs the super-user";
    std::string directory = "/tmp/new_fileXXXXXX";
    ASSERT_TRUE(mkdtemp(directory.data()));
    const std::string path = directory + "/page";
    std::ofstream(path) << "his";
    constexpr uid_t stranger = 7002, user = 7001;
    ASSERT_EQ(chmod(directory.c_str(), 01777) | chown(path.c_str(), stranger, stranger), 0);
    ASSERT_EQ(chmod(path.c_str(), 0666) | seteuid(user), 0);
    // The file is open to all. Only with 022 could everybody read a new file too, so only then is
    // it written.
    for (const mode_t mask : {077, 007, 022}) {
        const mode_t before = umask(mask);
        EXPECT_EQ(write_named_output(path, "earns 4711"), mask == 022) << mask;
        EXPECT_EQ(named_output().open(path), mask == 022) << mask;
        umask(before);
    }
    // Nor into one of the user's own that the stranger has moved to where only he can make files.
    ASSERT_EQ(seteuid(0), 0);
    ASSERT_EQ(chown(directory.c_str(), stranger, stranger) | chmod(directory.c_str(), 0755), 0);
    ASSERT_EQ(chown(path.c_str(), user, user) | seteuid(user), 0);
    // The mode is still 0666, more than the 0600 asked for, and the user can put nothing in its
    // place here.
    EXPECT_FALSE(write_named_output(path, "earns 4711", 0600));
    // Elsewhere a file of the user's own does.
    ASSERT_EQ(seteuid(0), 0);
    ASSERT_EQ(chmod(directory.c_str(), 0777), 0);
    ASSERT_EQ(seteuid(user), 0);
    EXPECT_TRUE(write_named_output(path, "earns 4711", 0600));
    ASSERT_EQ(seteuid(0), 0);
    struct stat made {};
    EXPECT_EQ(stat(path.c_str(), &made), 0);
    EXPECT_EQ(made.st_mode & 0777, 0600U);
    std::filesystem::remove_all(directory);
}

TEST(new_file, nobody_waits_for_the_reader_of_a_pipe_that_has_got_the_name_of_a_new_file) {
    std::string directory = "/tmp/new_fileXXXXXX";
    ASSERT_TRUE(mkdtemp(directory.data()));
    const std::string path = directory + "/pipe";
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    // An open that waited for the other end would hang; the alarm ends the test instead.
    alarm(60);
    EXPECT_FALSE(sync_file(path));
    alarm(0);
    std::filesystem::remove_all(directory);
}

TEST(new_file, nobody_reads_half_of_a_file_that_is_written_over) {
    std::string path = "/dev/shm/settledXXXXXX";
    const file_descriptor file(mkstemp(path.data()));
    // One letter throughout, so that a mixture shows against the first letter found.
    const auto text = [](char letter) { return std::string(100'000, letter); };
    ASSERT_TRUE(overwrite_file(file.get(), text('a')));
    const pid_t writer = fork();
    // The writer's loop has no end, so it must not outlive a test that dies.
    if (writer == 0) prctl(PR_SET_PDEATHSIG, SIGKILL);
    while (writer == 0) {
        // A lock of `flock` belongs to the open file, and the descriptor inherited over the fork
        // would share the parent's.
        const file_descriptor own(path, O_WRONLY);
        for (const char letter : {'b', 'a'}) overwrite_file(own.get(), text(letter));
    }
    int torn = 0;
    for (int turn = 0; turn < 100; turn++) {
        const std::string found = settled_contents(path, std::chrono::hours(1)).value_or("");
        // A read that gives nothing counts as torn too.
        torn += found.empty() || found != text(found[0]);
    }
    kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
    unlink(path.c_str());
    EXPECT_EQ(torn, 0);
}
