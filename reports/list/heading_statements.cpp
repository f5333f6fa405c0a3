// TITLE LINE, LABEL LINE and LABEL WIDTH.
#include <algorithm>
#include <climits>
#include <utility>

#include "enquiry/common/generator.h"
#include "language/compile_messages.h"
#include "lib/character_columns.h"
#include "reports/list/list_output.h"
#include "reports/list/list_section.h"
#include "reports/list/section_words.h"

// Adds the next item to a line of which `used` characters are taken.
static bool read_item(heading_line& line, int& used) {
    if (skip_word(w_string)) {
        // The limit is tested with the string's length in bytes, while the position moves on by
        // the columns it takes up on the line.
        if (used + std::ssize(word) >= longest_line) return reject(ce_title_line_overflow);
        overwrite(line.text, used, word);
        used += needed_columns(word);
        return true;
    }
    // The value is not known yet, so only its place is kept: after a string of 5 columns it stands
    // at 5, and with a width of 4 the next item starts at 9.
    title_value item{.value = {}, .shown = {}, .position = used};
    if (!read_shown_expression(item.value, item.shown)) return false;
    // The picture comes after the expression because its kind depends on whether the value is a
    // number, and before the width is taken because it changes that width.
    if (skip_word(kw_pic) && !read_picture(item.shown, is_numeric(item.shown.desc))) return false;
    if (used + item.shown.width() >= longest_line) return reject(ce_title_line_overflow);
    used += item.shown.width();
    line.values.push_back(std::move(item));
    return true;
}

static void centre(heading_line& line, int used) {
    // With a width of 80 and 21 columns used, the shift is 59 / 2 = 29. A line wider than the list
    // is not moved.
    const int shift = std::max((sf.width - used) / 2, 0);
    line.text.insert(0, shift, U' ').resize(longest_line);
    // Values are kept apart from the text, so they must move by the same shift to stay in their
    // gaps.
    for (title_value& item : line.values) item.position += shift;
}

static void read_line(bool centred) {
    if (skip_word(w_name)) return void(reject(ce_syntax));
    const std::optional<int> number = read_count(most_heading_lines);
    if (!number) return;
    // Lines may be given in any order; the highest number decides how many there are.
    section.title_line_count = std::max(section.title_line_count, *number);
    // Giving a line again starts it afresh, without the items of the earlier statement.
    heading_line& line = section.heading[*number - 1] = {};
    skip_word(kw_is);
    int used = 0;
    while (!at_statement_end())
        if (!read_item(line, used)) return;
    if (centred) centre(line, used);
}

void title_statement() {
    if (getword() != kw_line) return void(reject(ce_syntax));
    if (section.has_labels) return void(reject(ce_label_and_title_lines));
    section.has_title_lines = true;
    read_line(true);
}

static void label_line() {
    if (section.has_title_lines) return void(reject(ce_label_and_title_lines));
    section.has_labels = section.no_headings = true;
    read_line(false);
}

static void label_width() {
    skip_word(kw_is);
    const std::optional<int> width = read_count(INT_MAX);
    if (!width) return;
    // Without REPEATING, the number of labels in a row stays as it was.
    std::optional<int> count = section.labels_in_row;
    if (skip_word(kw_repeating)) {
        count = read_count(INT_MAX);
        if (!count) return;
        skip_word(kw_times);
    }
    // Multiplied in 64 bits, because two accepted counts such as 100000 and 100000 would overflow
    // an int. A refused statement leaves the earlier width and count in place.
    if (std::int64_t{*width} * *count >= longest_line) return void(reject(ce_title_line_overflow));
    section.label_width = *width;
    section.labels_in_row = *count;
}

void label_statement() {
    switch (getword()) {
        case kw_line: return label_line();
        case kw_width: return label_width();
        default: reject(ce_syntax);
    }
}
