// A part of a terminal's screen as one text, for tests that compare a whole window. Attributes stand in
// braces where they begin, with the letters b(old), u(nderlined), r(everse) and k (blinking); {} ends them,
// and {^} is the cursor.
//
//     press_and_compare(user, {{"\r", {3, 10}, "Name {u}Ann  {}\n"
//                                              "     {r}{^}OK{}\n"}});
#pragma once

#include <algorithm>

#include "tests/support/terminal_harness.h"

inline std::string picture(const terminal& user, terminal::position from, int rows) {
    constexpr int columns = 80;
    const terminal::position cursor = user.cursor();
    std::string all;
    for (int row = from.row; row < from.row + rows; row++) {
        std::string line, attributes;
        std::size_t end = 0;  // what follows are blanks
        for (int col = from.col; col < columns; col++) {
            const terminal_cell cell = user.at(row, col);
            std::string here;
            if (cell.bold) here += 'b';
            if (cell.underline) here += 'u';
            if (cell.reverse) here += 'r';
            if (cell.blink) here += 'k';
            if (here != attributes) line += '{' + here + '}', end = line.size();
            attributes = here;
            if (cursor == terminal::position{row, col}) line += "{^}", end = line.size();
            line += cell.character;
            if (cell.character != " " || !here.empty()) end = line.size();
        }
        all += line.substr(0, end) + '\n';
    }
    return all;
}

inline void wait_for_picture(terminal& user, terminal::position from, const std::string& wanted) {
    const int rows = static_cast<int>(std::ranges::count(wanted, '\n'));
    user.wait_until([&] { return picture(user, from, rows) == wanted; }, "this picture:\n" + wanted);
}

struct picture_step {
    std::string keys;
    terminal::position from;
    std::string shown;  // after the keys
};

inline void press_and_compare(terminal& user, const std::vector<picture_step>& steps) {
    for (const picture_step& step : steps) {
        user.type(step.keys);
        wait_for_picture(user, step.from, step.shown);
    }
}
