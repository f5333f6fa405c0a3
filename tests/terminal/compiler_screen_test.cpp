// The compiler in its window, and what it makes on a terminal.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "tests/support/terminal_harness.h"

namespace fs = std::filesystem;

namespace {

// An installation of the programs as built, with a source to compile.
struct compiler_window : testing::Test {
    // The directory stands in for TALVEN when the compiler and the compiled programs run. Sources
    // are written into it as well, so what the compiler makes of them goes when it is removed.
    fs::path directory;

    void SetUp() override {
        // mkdtemp writes the chosen letters over the six X's in place, so this must be a writable
        // array. Afterwards name holds the real path, which the script gets as its argument.
        char name[] = "/tmp/compilerXXXXXX";
        directory = mkdtemp(name);
        // A fatal failure here skips the test's body, but TearDown still runs and removes the
        // directory.
        ASSERT_EQ(std::system((std::string(configuration_script) + " " + name).c_str()), 0);
        fs::create_directory(directory / "bin");
        fs::create_symlink(zorpp_path, directory / "bin/zorpp");
        // TALVEN must be set for the tests themselves, since its terminfo is borrowed from there;
        // the programs started later see the new directory under that name.
        fs::create_directory_symlink(fs::path(std::getenv("TALVEN")) / "terminfo", directory / "terminfo");
    }
    // This removes the two links but not what they point to.
    void TearDown() override { fs::remove_all(directory); }

    // The stream is a temporary, closed at the end of its statement, so the text is in the file
    // before a compiler is started on it.
    std::string source(const char* name, const std::string& text) {
        const fs::path path = directory / name;
        std::ofstream(path) << text;
        return path;
    }
    terminal start(std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), zorcmp_path);
        return terminal(arguments, {.environment = {{"TALVEN", directory}}});
    }
};

}  // namespace

TEST_F(compiler_window, shows_a_summary) {
    const std::string program = source("hello.spl", R"(FIELD n PIC 9 k PIC 9
        OBJECT cust TYPE INDEXED FILE "cust" RECORD n END-RECORD KEY n
        PROCEDURE main MESSAGE "Hello" DO again END-PROCEDURE
        PROCEDURE again SET k = 1 SET k = 2 END-PROCEDURE
    )");
    terminal user = start({"-sn", program});
    // Data is the last of the rows compared below, and OK follows it; without both waits a half
    // drawn summary could be read.
    user.wait_for("Data = ");
    user.wait_for("OK");
    EXPECT_EQ(user.line(0).substr(0, 10), "TALVEN-4GL");
    EXPECT_EQ(user.line(2), "Program : " + program);
    std::string shown;
    // Rows 3 to 17 are fifteen, and without the two skipped the thirteen of the expected text
    // remain. Its five source lines are four with words and the blanks before the closing quote.
    for (int row = 3; row < 18; row++)
        if (row != 6 && row != 7) shown += user.line(row) + '\n';  // the time it took
    EXPECT_EQ(shown, R"(    COMPILATION SUMMARY
    No errors found
    Initial screen = "main"
    Operations table version = 6.3
    TOTAL:
    Fields = 2
    Objects = 1
    Screens = 2
    Source Lines = 5
    Source Words = 37
    SIZES:
    Operations Table = 2256
    Data = 16
)");
    user.type("\r");
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_TRUE(fs::exists(directory / "hello.op6"));
}

TEST_F(compiler_window, shows_many_errors_page_by_page) {
    std::string text = "PROCEDURE main PAUSE\n";
    for (int i = 0; i < 25; i++) text += "nonsense\nPAUSE\n";
    terminal user = start({"-n", source("bad.spl", text)});
    user.wait_for("line 20: ERROR  Statement is invalid");  // with their long names reports take two rows
    user.wait_for("OK");
    EXPECT_EQ(user.find("line 22:").row, -1);
    user.type("\r");
    user.wait_for("line 38: ERROR  Statement is invalid");
    user.wait_for("OK");
    user.type("\r");
    user.wait_for("line 50: ERROR  Statement is invalid");
    user.wait_for("OK");
    user.type("\r");
    EXPECT_EQ(user.wait_for_end(), 2);
}

TEST_F(compiler_window, makes_messages_that_are_quiet_when_the_program_says_so) {
    // One return ends either program, so a quiet message doesn't wait by itself; PAUSE gives the
    // second case the OK that the test waits for.
    const struct {
        const char* statement;
        std::size_t bells;
    } cases[] = {{"MESSAGE \"done\"", 1}, {"MESSAGE \"done\" NO-BELL PAUSE", 0}};
    for (const auto& test : cases) {
        const std::string program =
            source("say.spl", std::string("PROCEDURE main ") + test.statement + " END");
        EXPECT_EQ(start({"-ln", program}).wait_for_end(), 0);
        terminal user({zorspl_path, program}, {.environment = {{"TALVEN", directory}}});
        user.wait_for("done");
        user.wait_for("OK");
        user.type("\r");
        EXPECT_EQ(user.wait_for_end(), 0);
        // A bell leaves nothing on the screen, so it is counted in the raw output, after the
        // program has ended and no more can come.
        EXPECT_EQ(std::ranges::count(user.bytes(), '\a'), test.bells) << test.statement;
    }
}
