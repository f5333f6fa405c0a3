// The editor of a few lines of text.
#include "enquiry/builder/forms/line_editor.h"

#include <algorithm>
#include <utility>

#include "enquiry/builder/forms/form_parts.h"
#include "enquiry/builder/model/model.h"
#include "enquiry/builder/program/program.h"

namespace zorenq {

// One run of a form with a field for each row of the area. The lines as the user left them, the empty ones
// too.
static std::optional<text_lines> edit_once(text_lines lines, const line_area& area,
                                           const std::function<bool(std::vector<screen_field>&)>& run) {
    // Both ends count: rows 3 to 8 are six lines.
    const std::size_t rows = area.last_row - area.first_row + 1;
    // Gives every row a string to edit and never shortens, so lines beyond the area stay. It has
    // to come before the fields are made, because they write into these strings and a later resize
    // could move them.
    lines.resize(std::max(lines.size(), rows));
    std::vector<screen_field> fields;
    for (int row = area.first_row; std::string & line : std::span(lines).first(rows))
        fields.push_back(
            text_field(row++, area.first_column, line, area.last_column - area.first_column + 1));
    if (!run(fields)) return std::nullopt;
    return lines;
}

bool edit_lines(di_window* window, int row, int column, int width, text_lines& lines) {
    const line_area area{row, row + static_cast<int>(lines.size()) - 1, column, column + width - 1};
    const auto edited = edit_once(lines, area, [&](std::vector<screen_field>& fields) {
        return is_accepted(di_get_screen(window, fields, false));
    });
    if (edited) lines = *edited;
    return edited.has_value();
}

bool unless_in_error(bool is_sound) {
    if (!is_sound) tell_user(builder_text::errors_in_expression);
    return is_sound;
}

bool mod_lines(di_window* window, text_lines& lines, const line_area& area, const line_rules& rules,
               std::span<const screen_field> further_fields) {
    const int rows = area.last_row - area.first_row + 1;
    if (std::ssize(lines) > rows) tell_user(builder_text::too_many_lines);
    const auto run = [&](std::vector<screen_field>& fields) {
        fields.insert(fields.end(), further_fields.begin(), further_fields.end());
        return run_form(window, fields, window->height - 1 - area.bottom_offset);
    };
    // Each pass starts from what the user had last, so refused lines come back for correction. The
    // caller's lines are replaced only once the check has passed; cancelling empties `edited` and
    // ends the loop.
    for (std::optional edited = lines; (edited = edit_once(*edited, area, run));) {
        viewchange = true;
        // Compares only the places that had a line before, so an alias added behind them gives no
        // warning. It must run before empty lines are dropped, which would shift the rest.
        if (rules.are_aliases && !std::equal(lines.begin(), lines.end(), edited->begin()))
            tell_user(builder_text::alias_modified);
        const auto window_end = edited->begin() + rows;
        // Only rows of the area are closed up: "a", "", "b" becomes "a", "b", and lines beyond the
        // area follow on. Numbered lines would lose their numbers by this, so for them only the
        // empty ones at the end go.
        if (!rules.have_numbers) edited->erase(std::remove(edited->begin(), window_end, ""), window_end);
        while (rules.have_numbers && !edited->empty() && edited->back().empty()) edited->pop_back();
        // A list that has become empty is accepted without asking the check.
        if (!rules.check || edited->empty() || rules.check(*edited)) {
            lines = std::move(*edited);
            return true;
        }
    }
    return false;
}

}  // namespace zorenq
