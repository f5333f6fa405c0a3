// Folding of column titles and spacing of columns.
#include "enquiry/common/column_layout.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "lib/character_columns.h"

static int length_of(const std::string& text) {
    return text_columns(text);
}

int title_width(const title_lines& title) {
    int width = 0;
    for (const std::string& line : title) width = std::max(width, length_of(line));
    return width;
}

// An odd blank is left over on the right: "order" in a width of 10 gets 2 blanks. A line wider
// than `width` stays where it is, as the maximum keeps the count from going below 0.
void centre_title(title_lines& title, int width) {
    for (std::string& line : title) {
        if (line.empty()) break;
        line.insert(0, std::max(width - length_of(line), 0) / 2, ' ');
    }
}

static std::string words_of(const title_lines& title) {
    std::string words;
    for (const std::string& line : title) {
        // The added blank keeps the last word of a line apart from the first of the next. "
        // order-no" and "of--day " become "order no of day".
        for (const char c : line + ' ') {
            // Without the cast, bytes above 127 could be negative where char is signed, and would
            // split words.
            if (static_cast<unsigned char>(c) > ' ' && c != '-')
                words += c;
            else if (!words.empty() && words.back() != ' ')
                words += ' ';
        }
    }
    // Each line ended in a separator, so exactly one blank is left at the end.
    if (!words.empty()) words.pop_back();
    return words;
}

// The last word of a line goes to the next one, unless that would become the longer of the two.
static bool pass_word_down(std::string& upper, std::string& lower) {
    if (upper.empty()) return false;
    const std::size_t blank = upper.rfind(' ');
    // Without a blank in `upper`, npos + 1 wraps to 0 and the whole line is taken.
    std::string longer = upper.substr(blank + 1) + (lower.empty() ? "" : " ") + lower;
    if (length_of(longer) > std::min(length_of(upper), longest_title_line)) return false;
    lower = std::move(longer);
    upper.erase(blank == upper.npos ? 0 : blank);
    return true;
}

static title_lines spread(const std::string& words, int line_count) {
    title_lines lines(line_count);
    lines[0] = words;
    // Words only move down, so this ends. Three lines for "Customer account number" settle as one
    // word each.
    for (bool moved = true; moved;) {
        moved = false;
        for (int line = line_count - 1; line > 0; --line)
            moved |= pass_word_down(lines[line - 1], lines[line]);
    }
    return lines;
}

std::optional<title_lines> reflow_title(const title_lines& title, int width, int most_lines) {
    const std::string words = words_of(title);
    if (words.empty()) return title;
    // More lines than words would leave some empty.
    const int word_count = static_cast<int>(std::ranges::count(words, ' ')) + 1;
    std::optional<title_lines> best;
    for (int count = 1; count <= std::min(most_lines, word_count); ++count) {
        title_lines lines = spread(words, count);
        // Only a narrower folding replaces the best, so a tie keeps fewer lines; the first must
        // fit into longest_title_line.
        if (title_width(lines) >= (best ? title_width(*best) : longest_title_line + 1)) continue;
        best = std::move(lines);
        if (title_width(*best) <= width) break;
    }
    return best;
}

// The margins get their share as long as there is enough for them too.
column_spacing space_columns(std::span<const int> widths, int line_width) {
    const int count = static_cast<int>(widths.size());
    const int spare = line_width - std::accumulate(widths.begin(), widths.end(), 0);
    int gap = spare / (count + 1);
    // Too little for margins as well: 2 spare blanks for two columns give 2 / 3 = 0, then 2 / 1 =
    // 2 between them. The remainder then falls to 2 - 6 = -4, and first_position() takes a
    // negative one as no margins.
    if (gap < 1 && count > 1) gap = spare / (count - 1);
    const bool too_wide = count > 1 ? gap < 1 : spare < 0;
    gap = std::max(gap, 1);
    return {gap, spare - gap * (count + 1), too_wide};
}

int first_position(column_spacing spacing, bool is_summed, int margin) {
    const bool has_blanks = spacing.remainder > 0 || (spacing.remainder == 0 && is_summed);
    return has_blanks ? spacing.gap : margin;
}

std::vector<int> column_positions(std::span<const int> widths, column_spacing spacing, int first) {
    std::vector<int> positions;
    for (const int width : widths) {
        positions.push_back(first);
        // The remainder is counted down in this function's own copy. Widths 10 and 20 in 80 leave
        // gaps of 16 and a remainder of 2, so the second column starts at 10 + 16 + 1 = 27.
        first += width + spacing.gap + (spacing.remainder-- > 0);
    }
    return positions;
}
