// The arithmetic of a list's columns: titles that are folded to the width of their values, and the blanks
// between columns. The list generator and the builder's conversion of a list to a report share it.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

using title_lines = std::vector<std::string>;

inline constexpr int longest_title_line = 39;

int title_width(const title_lines& title);  // of its longest line

// Puts blanks before each line, up to the first empty one, so that it stands in the middle of `width`.
void centre_title(title_lines& title, int width);

// The title's words, which blanks and hyphens separate, on the fewest lines that are no wider than `width`;
// or else on the narrowest of at most `most_lines`. None when every way leaves a line that is too long for a
// title.
std::optional<title_lines> reflow_title(const title_lines& title, int width, int most_lines);

struct column_spacing {
    int gap = 1;
    int remainder = 0;      // when positive, so many gaps from the left get one blank more
    bool too_wide = false;  // the columns don't fit into the line
};
column_spacing space_columns(std::span<const int> widths, int line_width);

// Where the first column starts: `margin` is the line's first place. Its sums may need the blanks before it.
int first_position(column_spacing spacing, bool is_summed, int margin);
// Where each column starts when the first one starts at `first`.
std::vector<int> column_positions(std::span<const int> widths, column_spacing spacing, int first);
