#include "lib/site/session_notices.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "lib/scoped_value.h"
#include "lib/site/paths.h"

// Process 1 is root's, and only root may see which program it runs.
TEST(session_notices, know_a_process_that_this_user_may_not_see_by_its_name) {
    const std::filesystem::path programs = testing::TempDir() + "own" + std::to_string(getpid());
    std::filesystem::create_directories(programs);
    const scoped_value place(talvenbin, programs.string() + '/');
    std::string name;
    std::getline(std::ifstream("/proc/1/comm"), name);
    const auto counts_as_own = [] {
        const pid_t child = fork();
        constexpr uid_t nobody = 65534;
        if (child == 0) _exit(geteuid() == 0 && setuid(nobody) != 0 ? 2 : runs_own_program(1));
        int status = 0;
        return waitpid(child, &status, 0) == child && WIFEXITED(status) ? WEXITSTATUS(status) : 2;
    };
    std::filesystem::permissions(programs, std::filesystem::perms(0755));
    EXPECT_EQ(counts_as_own(), 0) << name;
    std::ofstream(programs / name) << "a program";
    EXPECT_EQ(counts_as_own(), 1) << name;
    std::filesystem::remove_all(programs);
}
