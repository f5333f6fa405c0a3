// Adds, corrects and removes the conditions of a cell; of several the user picks one from a list.
#include "enquiry/builder/where/cell_editor.h"

#include <utility>

#include "enquiry/builder/forms/line_editor.h"
#include "enquiry/builder/where/typed_words.h"
#include "enquiry/builder/wizards/expression_wizard.h"
#include "enquiry/builder/wizards/screen_parts.h"
#include "lib/character_columns.h"

namespace zorenq {

// None when the box was left or the text refused.
static std::optional<std::string> corrected(const std::string& condition) {
    constexpr int longest_condition = 299;
    // The number of lines is tested before the window opens, because its height and place are
    // derived from it.
    text_lines lines = folded(condition, criteria_line_width);
    if (lines.size() > most_where_lines) {
        tell_user(builder_text::too_many_criteria);
        return std::nullopt;
    }
    const int count = static_cast<int>(lines.size());
    // Height and top row always add up to 23, so the box grows upwards: three lines give a height
    // of 7 from row 16.
    const window_owner window = open_wide_window(count + 4, 19 - count);
    if (!window) return std::nullopt;
    disp_text(window.get(), title_look, 1, 35, text_of(builder_text::input_value_title));
    if (!edit_lines(window.get(), 3, 1, line_width, lines)) return std::nullopt;
    if (std::string text = joined(lines); text_columns(text) <= longest_condition) return text;
    tell_user(builder_text::condition_too_long);
    return std::nullopt;
}

// A part behind the last is a new one.
bool cell_editor::replace(std::size_t part, const std::string& text) {
    // The change is made on a copy, so a refused text leaves the cell as it was.
    grid_cell parts = cell;
    if (part == parts.size()) parts.emplace_back();
    parts[part] = text;
    const std::string whole = cell_text(parts);
    // An empty text is let through, as a removal can't make the cell longer.
    if (parts.size() > 1 && !text.empty() && text_columns(whole) > longest_wizard_text) {
        tell_user(builder_text::cell_too_long);
        return false;
    }
    // Splitting the joined text again drops an emptied part: "> 1" and "" join to "> 1[AND]",
    // which gives back "> 1" alone. A marker typed outside a string makes two conditions.
    cell = cell_of(whole);
    return true;
}

// An empty result of the wizard means that there is nothing to add. Otherwise the condition goes
// behind the last one.
bool cell_editor::add() {
    const std::string example = "( " + field.name + "  relation  Expression ) ";
    const std::string condition = run_wizard(wizard_form::condition, {fields, field.type}, example);
    return !condition.empty() && replace(cell.size(), condition);
}

bool cell_editor::choose_part() {
    const window_owner window = open_wide_window(11, 10);
    if (!window) return false;
    disp_text(window.get(), title_look, 1, 30, text_of(builder_text::select_part_title));
    list_review list{.view = {.row = 3, .column = 1, .lines = 5},
                     .width = line_width,
                     .count = static_cast<int>(cell.size())};
    show_texts_in(window.get(), list, [&](int item) { return cell[item]; });
    // These must follow the order of the buttons, whose index pick_from_list returns.
    enum { correct_part, delete_part, new_part };
    menu_button buttons[] = {button(builder_text::correct_label, 9, 24), button(builder_text::delete_choice),
                             button(builder_text::new_criteria)};
    const int key = pick_from_list(window.get(), list, buttons);
    const auto part = static_cast<std::size_t>(list.view.current);
    if (key == di_key_cancel) return false;
    if (key == new_part) return add();
    // Deleting gives an empty string, not none: replace takes it as a removal, while none leaves
    // the cell unchanged.
    const std::optional<std::string> text = key == delete_part ? "" : corrected(cell[part]);
    return text && replace(part, *text);
}

// An empty cell has nothing to correct and gets a new condition; a single condition is edited
// without the list.
bool cell_editor::correct() {
    if (cell.empty()) return add();
    if (cell.size() > 1) return choose_part();
    const std::optional<std::string> text = corrected(cell.front());
    return text && replace(0, *text);
}

// A single condition goes without a question, and an empty cell reports no change. With several
// the list opens, where the user can still correct or add instead.
bool cell_editor::remove() {
    return cell.size() > 1 ? choose_part() : !std::exchange(cell, {}).empty();
}

}  // namespace zorenq
