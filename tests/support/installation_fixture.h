// For tests: an empty installation in a folder of its own, with the messages that programs would show and the
// status with which they would end.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "lib/program_hooks.h"
#include "lib/site/paths.h"

// Gives each test an installation of its own and turns what would end the program into an
// exception. `SetUp` makes the folder and replaces the hooks; `end_status` then runs a call and
// catches the `program_end` that the tidy-up hook throws. `TearDown` puts the saved hooks back.
struct program_end {
    int status;
};

struct installation : testing::Test {
    inline static std::vector<std::string> messages;
    std::string directory = testing::TempDir() + "talven.XXXXXX";
    program_hooks saved_hooks = hooks;

    void SetUp() override {
        // mkdtemp writes the real name over the X's, so the paths below must be formed after it.
        ASSERT_NE(mkdtemp(directory.data()), nullptr);
        std::filesystem::create_directories(directory + "/lib");
        setenv("TALVEN", directory.c_str(), 1);
        get_talven();
        messages.clear();
        hooks.message = [](const std::string& text) { messages.push_back(text); };
        hooks.tidy_up = [](int status) { throw program_end{status}; };
    }
    void TearDown() override {
        hooks = saved_hooks;
        std::filesystem::remove_all(directory);
        unsetenv("TALVEN");
        talvendir.clear();
    }
    void write_file(const std::string& name, const std::string& content) {
        const std::filesystem::path path = directory + "/" + name;
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path) << content;
    }
    template <class Call>
    static int end_status(Call call) {
        try {
            call();
        } catch (const program_end& end) {
            return end.status;
        }
        // A call that returns normally counts as status 0; other exceptions pass through to the
        // test.
        return 0;
    }
};
