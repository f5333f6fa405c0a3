// An installation in which a test may put shell scripts in the place of programs.
#pragma once

#include <gtest/gtest.h>

#include <fstream>

#include "tests/support/expect_holds.h"
#include "tests/support/screen_program.h"

// Gives a test an installation whose bin directory is its own. The constructor replaces the link
// bin by a directory with a link to each built program, so that stand_in() can put a script in
// one's place while the others stay real. The tests' reports go to a directory made here as well.
struct site : screen_program, testing::Test {
    site() {
        namespace fs = std::filesystem;
        const fs::path bin = installation / "bin", built = fs::read_symlink(bin);
        fs::remove(bin);
        fs::create_directory(bin);
        for (const fs::path& program : fs::directory_iterator(built))
            fs::create_symlink(program, bin / program.filename());
        fs::create_directory(directory / "reports");
    }

    void stand_in(const std::string& program, const std::string& script) const {
        const std::filesystem::path path = installation / "bin" / program;
        // The link has to go first: writing through it would overwrite the built program itself.
        std::filesystem::remove(path);
        std::ofstream(path) << "#!/bin/sh\n" << script << '\n';
        std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    }
    void set_printers(const std::string& list) const { write_file("../lib/printers", list + '\n'); }
    std::string status_of(const std::string& command) const { return run(command + "; echo \"<$?>\""); }
    std::string left_over() const { return run("find reports \"$TMPDIR\" -type f"); }
};
