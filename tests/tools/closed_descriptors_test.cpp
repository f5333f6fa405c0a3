// A program that is started without standard input and output must not get a file of its own in their place.
#include <gtest/gtest.h>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

namespace fs = std::filesystem;

static bool is_binary(const fs::path& file) {
    char start[4] = {};
    std::ifstream(file, std::ios::binary).read(start, sizeof start);
    return std::string_view(start, sizeof start) ==
           "\x7F"
           "ELF";
}

// What stands in the three places when the program ends; arguments that no program knows see to that.
static std::string standard_files_at_end_of(const fs::path& program) {
    constexpr unsigned most_seconds = 60;
    const pid_t child = fork();
    if (child == 0) {
        setsid();
        alarm(most_seconds);
        ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
        raise(SIGSTOP);
        for (int file = 0; file <= STDERR_FILENO; ++file) close(file);
        execl(program.c_str(), program.c_str(), "-?", "-?", "-?", nullptr);
        _exit(127);
    }
    int status = 0;
    waitpid(child, &status, 0);
    ptrace(PTRACE_SETOPTIONS, child, nullptr, PTRACE_O_TRACEEXIT | PTRACE_O_EXITKILL);
    for (long signal = 0; status >> 8 != (SIGTRAP | PTRACE_EVENT_EXIT << 8);) {
        ptrace(PTRACE_CONT, child, nullptr, signal);
        if (waitpid(child, &status, 0) != child || !WIFSTOPPED(status)) return "ended unseen";
        signal = WSTOPSIG(status) == SIGTRAP ? 0 : WSTOPSIG(status);
    }
    std::string files;
    for (const char* const file : {"/fd/0", "/fd/1", "/fd/2"}) {
        std::error_code none;
        files += fs::read_symlink("/proc/" + std::to_string(child) + file, none).string() + ' ';
    }
    ptrace(PTRACE_DETACH, child, nullptr, nullptr);
    waitpid(child, &status, 0);
    return files;
}

TEST(installed_programs, fill_the_places_of_closed_standard_files) {
    setenv("ASAN_OPTIONS", "detect_leaks=0", 1);  // the search can't work in a traced process
    int programs = 0;
    for (const fs::directory_entry& entry :
         fs::directory_iterator(std::getenv("TALVEN") + std::string("/bin"))) {
        if (!is_binary(entry)) continue;
        ++programs;
        EXPECT_EQ(standard_files_at_end_of(entry), "/dev/null /dev/null /dev/null ") << entry;
    }
    EXPECT_GT(programs, 30);
}
