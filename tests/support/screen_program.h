// A 4GL program as its user meets it: compiled in an installation of its own and run on a terminal.
//
//     screen_program shop(R"(PROCEDURE main ACCEPT name @ 3,10 ... END-PROCEDURE)");
//     terminal user = shop.start();
//
// Test programs that use it are made with screen_program_test(NAME).
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "tests/support/terminal_harness.h"

// What an xterm sends.
namespace keys {
inline const std::string enter = "\r", up = "\33OA", down = "\33OB", right = "\33OC", left = "\33OD";
inline const std::string help = "\33OP", command = "\33OR", finish = "\33OS", info = "\33[20~";
inline const std::string cancel = "\33OH", page_up = "\33[5~", stop_all = "\33[19~";
}  // namespace keys

class screen_program {
  public:
    screen_program();
    explicit screen_program(const std::string& source) : screen_program() { compile("main", source); }
    ~screen_program();
    screen_program(const screen_program&) = delete;
    screen_program& operator=(const screen_program&) = delete;

    // Throws the compiler's reports when there are errors.
    void compile(const std::string& name, const std::string& source, const std::string& options = "-n");
    terminal start(const std::string& name = "main", terminal_options options = {}) const;
    // What a program shows in a batch run, a line for each message, without trailing blanks.
    std::string run_batch(const std::string& name = "main") const;
    // A shell line in the data directory, with the installation's programs in its PATH. Gives its output, and
    // throws that when it fails.
    std::string run(const std::string& command) const;
    void write_file(const std::string& name, const std::string& content) const;  // in the data directory
    void load_sample()
        const;  // there, compiled, with its data and its dictionary; for tests with uses_sample(NAME)

    std::filesystem::path installation;
    std::filesystem::path directory;    // of the sources and the data; programs start there
    std::filesystem::path temporaries;  // their TMPDIR

    std::map<std::string, std::string> environment() const;

  protected:
    // In a new folder under `parent`, which the shell line makes an installation of.
    screen_program(const std::filesystem::path& parent, const std::string& installing);
};
