// The editor of a few lines of text: comments, titles, conditions, expressions and aliases.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "display/widgets/dialogs.h"

namespace zorenq {

struct line_area {
    int first_row, last_row, first_column, last_column;
    int bottom_offset = 0;  // of the buttons, from the window's last row
};

enum class line_kind {
    text,
    aliases,    // warns when one that existed is changed
    condition,  // must be one expression
};

// Edits the lines in a form with Accept and Correct. Empty lines are dropped; lines beyond the area, and what
// a line holds beyond its width while it is not typed over, stay. False: cancelled, and nothing has changed.
bool mod_lines(di_window* window, std::vector<std::string>& lines, const line_area& area,
               line_kind kind = line_kind::text, std::span<const screen_field> further_fields = {});

}  // namespace zorenq
