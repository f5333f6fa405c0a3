// Whole screens in few lines: each step of a dialogue tells only of the lines that it changes, behind their
// numbers, and where they are bold, reverse, underlined or blinking; ^ is the column of the cursor, if it
// stands on such a line. Neighbours that are alike share a line.
//
//     expect_looks(user, {{"Smith" + enter, R"(
//     2|Name  Smith  {r6-10}
//     3|Town         {u6-15} ^6
//     4-23|)"}});
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <regex>
#include <stdexcept>

#include "tests/support/terminal_harness.h"

struct screen_look {
    static constexpr int rows = 24, columns = 80;
    std::array<std::string, rows> lines;
    terminal::position cursor{-1, -1};

    screen_look() = default;
    // Of what `varying` finds, only its first group stays.
    screen_look(const terminal& user, const std::regex& varying) : cursor(user.cursor()) {
        for (int row = 0; row < rows; ++row)
            lines[row] = std::regex_replace(user.line(row) + attributes(user, row), varying, "$1...");
    }

    std::string changes_since(const screen_look& before) const {
        std::string changes;
        for (int row = 0, last = row; row < rows; row = ++last) {
            const std::string& now = lines[row];
            if (now == before.lines[row]) continue;
            while (last + 1 < rows && lines[last + 1] == now && before.lines[last + 1] != now) ++last;
            changes +=
                '\n' + std::to_string(row) + (last > row ? '-' + std::to_string(last) : "") + '|' + now;
            if (cursor.row >= row && cursor.row <= last) changes += " ^" + std::to_string(cursor.col);
        }
        return changes;
    }

  private:
    static std::string attributes(const terminal& user, int row) {
        std::string runs, run;
        for (int column = 0, first = 0; column <= columns; ++column) {
            const terminal_cell cell = column < columns ? user.at(row, column) : terminal_cell{};
            const std::string now = std::string(cell.bold ? "b" : "") + (cell.reverse ? "r" : "") +
                                    (cell.underline ? "u" : "") + (cell.blink ? "k" : "");
            if (now == run) continue;
            if (!run.empty()) runs += ' ' + run + std::to_string(first) + '-' + std::to_string(column - 1);
            run = now;
            first = column;
        }
        return runs.empty() ? "" : "  {" + runs.substr(1) + '}';
    }
};

struct screen_step {
    std::string typed, shown;
};

// Goes through a dialogue, and waits after each step until the screen is right.
inline void expect_looks(terminal& user, const std::vector<screen_step>& steps,
                         const std::regex& varying = std::regex("(?!)")) {
    screen_look before;
    for (const screen_step& step : steps) {
        user.type(step.typed);
        const auto changes = [&] { return screen_look(user, varying).changes_since(before); };
        try {
            user.wait_until([&] { return changes() == step.shown; }, step.shown);
        } catch (const std::runtime_error&) {  // told below, with what is different
        }
        ASSERT_EQ(changes(), step.shown) << "after " << testing::PrintToString(step.typed);
        before = screen_look(user, varying);
    }
}
