// Whole screens in few lines: a look tells only of the lines that have changed since the last one, each
// behind its number, and where they are bold, reverse or underlined. Neighbours that are alike share a line.
//
//     screen_changes look(user);
//     EXPECT_EQ(look(), R"(
//     2|Name  Smith  {r6-10}
//     3-23|)");
#pragma once

#include <gtest/gtest.h>

#include <utility>

#include "tests/support/terminal_harness.h"

class screen_changes {
  public:
    // Lines above the first one are not looked at: some programs show the time there.
    explicit screen_changes(const terminal& shown, int first = 0) : user(shown), first_line(first) {}

    std::string operator()() {
        std::string changes;
        for (int row = first_line, last = row; row < lines; row = ++last) {
            const std::string now = appearance(row);
            if (now == seen[row]) continue;
            while (last + 1 < lines && appearance(last + 1) == now && seen[last + 1] != now)
                seen[++last] = now;
            seen[row] = now;
            changes +=
                '\n' + std::to_string(row) + (last > row ? '-' + std::to_string(last) : "") + '|' + now;
        }
        return changes;
    }

  private:
    std::string appearance(int row) const {
        std::string runs, run;
        for (int column = 0, first = 0; column <= columns; ++column) {
            const terminal_cell cell = column < columns ? user.at(row, column) : terminal_cell{};
            const std::string now =
                std::string(cell.bold ? "b" : "") + (cell.reverse ? "r" : "") + (cell.underline ? "u" : "");
            if (now == run) continue;
            if (!run.empty()) runs += ' ' + run + std::to_string(first) + '-' + std::to_string(column - 1);
            run = now;
            first = column;
        }
        return user.line(row) + (runs.empty() ? "" : "  {" + runs.substr(1) + '}');
    }

    static constexpr int lines = 24, columns = 80;
    const terminal& user;
    int first_line;
    std::string seen[lines];
};

struct screen_step {
    std::string typed, awaited, shown;
};

// Goes through a dialogue; `look` gives the changes after each step.
template <class Look>
void expect_looks(terminal& user, Look look, const std::vector<screen_step>& steps) {
    for (const screen_step& step : steps) {
        press(user, step.typed, step.awaited);
        EXPECT_EQ(look(), step.shown) << testing::PrintToString(step.typed);
    }
}
