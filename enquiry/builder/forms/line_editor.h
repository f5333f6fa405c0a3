// The editor of a few lines of text: comments, titles, conditions, expressions and aliases.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "display/widgets/dialogs.h"

namespace zorenq {

struct line_area {
    int first_row, last_row, first_column, last_column;
    int bottom_offset = 0;  // of the buttons, from the window's last row
};

struct line_rules {
    bool are_aliases = false;   // warns when one that existed is changed
    bool have_numbers = false;  // an empty line then keeps its place, unless nothing stands behind it
    // Sees the lines unless none is left. When it has refused them, with a message, they are edited again.
    std::function<bool(const std::vector<std::string>& lines)> check{};
};

// For such a check: gives the verdict back, after "Errors found in expression" when it is false.
bool unless_in_error(bool is_sound);

// Edits the lines in a form with Accept and Correct. Empty lines are dropped; lines beyond the area, and what
// a line holds beyond its width while it is not typed over, stay. False: cancelled, and nothing has changed.
bool mod_lines(di_window* window, std::vector<std::string>& lines, const line_area& area,
               const line_rules& rules = {}, std::span<const screen_field> further_fields = {});

// A form of one input line for each text, without buttons. What is not typed over stays whole, also beyond
// the width. False, with the texts as they were, when it is cancelled.
bool edit_lines(di_window* window, int row, int column, int width, std::vector<std::string>& lines);

}  // namespace zorenq
