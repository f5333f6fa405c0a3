/*
 * Checks how runs_own_program judges a process whose executable the asking user may not look up,
 * so that only its name and its owner can tell. The test builds a small installation in a
 * temporary directory, and forked children either ask as another user or are the process asked
 * about. Programs and registrations are added in steps, with the answer compared after them.
 */
#include "lib/site/session_notices.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <string>

#include "lib/scoped_value.h"
#include "lib/site/paths.h"

// Whether the super-user's program, or one of nobody's, counts for a user who may not see which one it is.
static int counts_as_own(pid_t process) {
    constexpr uid_t onlooker = 1;
    const pid_t child = fork();
    // Asked in a child, because the test itself couldn't undo setuid. The exit status carries the
    // answer, 0 or 1; 2 means that there was none.
    if (child == 0) _exit(geteuid() == 0 && setuid(onlooker) != 0 ? 2 : runs_own_program(process));
    int status = 0;
    return waitpid(child, &status, 0) == child && WIFEXITED(status) ? WEXITSTATUS(status) : 2;
}

static std::string name_of(pid_t process) {
    std::string name;
    std::getline(std::ifstream("/proc/" + std::to_string(process) + "/comm"), name);
    return name;
}

TEST(session_notices, know_a_process_that_this_user_may_not_see_by_its_name_and_its_user) {
    const std::filesystem::path programs = testing::TempDir() + "own" + std::to_string(getpid());
    std::filesystem::create_directories(programs);
    std::filesystem::permissions(programs, std::filesystem::perms(0755));
    const scoped_value place(talvenbin, programs.string() + '/'), site(talvenlib, programs.string() + '/');
    const scoped_value installation(talvendir, programs.string() + '/');
    std::ofstream(programs / "zoruser") << "ann:5\n";
    const std::string name = name_of(1);
    EXPECT_EQ(counts_as_own(1), 0) << name;
    std::ofstream(programs / name) << "a program";
    // Where process 1 belongs to root, it needs no entry in zoruser: the program's name is enough.
    EXPECT_EQ(counts_as_own(1), 1) << name;

    if (geteuid() == 0) {
        constexpr uid_t nobody = 65534;
        const pid_t process = fork();
        if (process == 0) _exit(setuid(nobody) == 0 && raise(SIGSTOP));
        int status = 0;
        // With WUNTRACED this returns at the stop, which comes after setuid, so the process
        // already belongs to nobody.
        ASSERT_EQ(waitpid(process, &status, WUNTRACED), process);
        std::ofstream(programs / name_of(process)) << "a program";
        EXPECT_EQ(counts_as_own(process), 0) << "he could have given his own program that name";
        std::ofstream(programs / "zoruser") << "nobody:5\n";
        EXPECT_EQ(counts_as_own(process), 1);
        kill(process, SIGKILL);
        waitpid(process, &status, 0);
    }
    std::filesystem::remove_all(programs);
}
