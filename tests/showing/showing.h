// What the tests of this folder do again and again.
#pragma once

#include <gtest/gtest.h>

#include "tests/support/screen_program.h"

// Rows count from 1, as in programs.
inline void expect_rows(terminal& user, int first_row, const std::vector<std::string>& rows) {
    std::string wanted;
    for (const std::string& row : rows) wanted += row + "\n";
    // The program draws while the test runs, so the rows are compared again and again until they
    // fit. An empty string demands an empty row; rows outside the list are not looked at.
    user.wait_until(
        [&] {
            std::string shown;
            for (std::size_t i = 0; i < rows.size(); ++i)
                shown += user.line(first_row - 1 + static_cast<int>(i)) + "\n";
            return shown == wanted;
        },
        "from row " + std::to_string(first_row) + ":\n" + wanted);
}

// The program runs in its own directory, where the relative name "journal" then puts the file.
inline terminal start_with_journal(const screen_program& program) {
    return terminal({"env", "-C", program.directory, zorspl_with_journal_path, "main"},
                    {.environment = {{"TALVEN", program.installation}, {"TMPDIR", program.temporaries}}});
}
