// The wizard's dialogs for the arguments of SUBSTRING, CONCAT and ABS, and for the values behind IN. Each
// shows the pattern of its text, with buttons where the values go.
#include <algorithm>
#include <utility>

#include "enquiry/builder/wizards/expression_wizard.h"
#include "enquiry/builder/wizards/screen_parts.h"
#include "enquiry/builder/wizards/value_dialogs.h"
#include "lib/character_columns.h"

namespace zorenq {

// Collects the arguments behind a function name or IN and returns them as one bracketed text.
// SUBSTRING keeps three fixed entries, CONCAT and IN share the list loop in ask_items, and ABS
// takes a single argument. Depending on the dialog, an argument is typed, picked or, through
// run_wizard, built in a nested wizard. Leaving one such question comes back to the buttons of the
// dialog, while leaving the dialog itself gives none. SUBSTRING and the lists also give none,
// after a message, when the text is too long.
constexpr int pattern_row = 3;
constexpr int longest_arguments = 289;

namespace {

struct pattern_word {
    int column;
    std::string_view text;
};

}  // namespace

// The pattern's first word is the title too.
static window_owner open_dialog(int rows, int row, int title_column,
                                const std::vector<pattern_word>& pattern) {
    window_owner window = open_wide_window(rows, row);
    if (!window) return window;
    disp_text(window.get(), title_look, 1, title_column, pattern.front().text);
    for (const auto& [column, text] : pattern) disp_text(window.get(), di_fld_dim, pattern_row, column, text);
    return window;
}

// An empty result marks the first item, so the items must not be empty: A and B give "A, B". Both
// callers see to that before they join.
static std::string with_commas(const text_lines& items) {
    std::string text;
    for (const std::string& item : items) text += text.empty() ? item : ", " + item;
    return text;
}

static bool is_left(int key) {
    return key == di_key_cancel || key == di_key_timeout;
}

// --- SUBSTRING ---

namespace {

// The first three values number a button, an entry and a screen row alike, and accept_substring is
// also the count of arguments. Their order must stay that of the buttons.
enum substring_button { of_string, from_position, to_position, accept_substring };

}  // namespace

constexpr int argument_row = 5, argument_column = 10, argument_width = 67;

// Empty when the old one stays.
static std::string ask_argument(di_window* window, int which, const wanted_value& wanted,
                                const std::string& old) {
    constexpr int menu_row = 14, menu_columns[] = {37, 46, 54}, menu_width = 26;
    const bool position = which != of_string;
    // The two positions are numbers whatever the type of the result, so both a literal and a
    // nested calculation are asked for as numeric; the string keeps the wanted type.
    const wanted_value argument{wanted.fields, position ? column_type::numeric : wanted.type};
    const std::vector offered{choice::literal, position ? choice::expression : choice::field,
                              choice::go_back};
    switch (select_menus(offered, menu_row, menu_columns[which], menu_width)) {
        // Only the name is used, so Cancel in the picker keeps the old argument and doesn't end
        // the wizard.
        case choice::field: return pick_field(argument, picker_place::dialog).name;
        case choice::expression:
            return run_wizard(wizard_form::arithmetic, argument,
                              "SUBSTRING (  String,  Expression,  Expression  ) ");
        case choice::literal:
            if (position) info_str(text_of(builder_text::position_hint));
            // The literal is typed on the argument's own line, with the old text as the default;
            // leaving gives an empty string and so keeps that text.
            disp_clear_area(window, argument_row + which, argument_column, 1, argument_width, di_clear_all);
            return ask_literal_at(window, argument_row + which, argument_column, argument.type, old)
                .value_or("");
        default: return {};
    }
}

std::optional<wizard_answer> substring_dialog(const wanted_value& wanted, text_lines entries) {
    const window_owner window =
        open_dialog(9, 14, 34, {{16, "SUBSTRING"}, {26, "("}, {37, ","}, {46, ","}, {57, ")"}});
    if (!window) return std::nullopt;
    constexpr const char* labels[] = {" STRING:", "   FROM:", "     TO:"};
    entries.resize(std::size(labels));
    for (int which = 0; which < accept_substring; which++)
        disp_text(window.get(), di_fld_dim, argument_row + which, 1, labels[which]);
    menu_button buttons[] = {button(builder_text::string_argument, pattern_row, 30),
                             button(builder_text::from_argument, pattern_row, 41),
                             button(builder_text::to_argument, pattern_row, 51),
                             button(builder_text::accept_label, pattern_row, 70)};
    for (int current = of_string;;) {
        for (int which = 0; which < accept_substring; which++)
            show_input_line(window.get(), argument_row + which, argument_column, argument_width,
                            entries[which]);
        const int key = di_get_mode(window.get(), buttons, current, true, 0);
        if (is_left(key)) return std::nullopt;
        // The button to start from next: FROM after an incomplete Accept or a key that is no
        // button, otherwise the one behind the argument just asked for, so TO (2) leads to Accept
        // (3).
        current = from_position;
        if (key == accept_substring || key == di_key_finish) {
            if (std::ranges::none_of(entries, &std::string::empty)) break;
            tell_user(builder_text::entries_missing);
        } else if (key >= 0) {
            std::string argument = ask_argument(window.get(), key, wanted, entries[key]);
            if (!argument.empty()) entries[key] = std::move(argument);
            current = key + 1;
        }
    }
    // Only the arguments are measured. The brackets and two commas add 7 columns, so the text can
    // reach 296. A longer one closes the dialog, and its entries are lost.
    if (text_columns(entries[of_string] + entries[from_position] + entries[to_position]) <= longest_arguments)
        return wizard_answer{"( " + with_commas(entries) + ")", entries};
    tell_user(builder_text::substring_too_long);
    return std::nullopt;
}

// --- CONCAT and IN ---

namespace {

// What sets CONCAT and IN apart for ask_items. `item_form` decides what the nested wizard builds
// for one item; `opening` counts in the length limit and `closing` doesn't.
struct list_dialog {
    int title_column;
    std::vector<pattern_word> pattern;
    menu_button add;
    wizard_form item_form;
    const char* example;
    builder_text when_empty;
    std::string opening, closing;
};

}  // namespace

static void add_item(const list_dialog& dialog, const wanted_value& wanted, text_lines& items) {
    constexpr std::size_t most_items = 399;
    if (items.size() >= most_items) return tell_user(builder_text::too_many_strings);
    std::string item = run_wizard(dialog.item_form, wanted, dialog.example);
    if (!item.empty()) items.push_back(std::move(item));
}

static std::optional<wizard_answer> ask_items(const list_dialog& dialog, const wanted_value& wanted,
                                              text_lines items) {
    const window_owner window = open_dialog(10, 13, dialog.title_column, dialog.pattern);
    if (!window) return std::nullopt;
    list_review list{.view = {.row = 5, .column = 1, .lines = 4}, .width = line_width};
    // The function reads this same `items` by reference, so later changes show without setting it
    // again; only list.count has to follow, at the top of each round.
    show_texts_in(window.get(), list, [&](int item) { return items[item]; });
    enum { add, remove, accept };
    menu_button buttons[] = {dialog.add, button(builder_text::delete_choice, pattern_row, 63),
                             button(builder_text::accept_label, pattern_row, 70)};
    for (;;) {
        list.count = static_cast<int>(items.size());
        // A double click gives di_key_lookup, which is no button here, so the list is just shown
        // again.
        const int key = pick_from_list(window.get(), list, buttons);
        if (key == di_key_cancel) return std::nullopt;
        if (key == add) add_item(dialog, wanted, items);
        if (key == remove && !items.empty()) items.erase(items.begin() + list.view.current);
        if (key != accept) continue;
        if (!items.empty()) break;
        tell_user(dialog.when_empty);
    }
    const std::string text = dialog.opening + with_commas(items);
    // With the closing bracket behind it the final text can reach 291 columns.
    if (text_columns(text) <= longest_arguments) return wizard_answer{text + dialog.closing, items};
    tell_user(builder_text::list_too_long);
    return std::nullopt;
}

std::optional<wizard_answer> concat_dialog(const wanted_value& wanted, text_lines entries) {
    return ask_items({.title_column = 34,
                      .pattern = {{20, "CONCAT"}, {28, "("}, {38, ","}, {40, " ... "}, {45, ")"}},
                      .add = button(builder_text::string_argument, pattern_row, 30),
                      .item_form = wizard_form::string_item,
                      .example = "CONCAT  (  STRING,  ...  )",
                      .when_empty = builder_text::select_string,
                      .opening = "( ",
                      .closing = " )"},
                     wanted, std::move(entries));
}

// Takes no earlier entries, so the list starts empty after Go Back too. The item form makes
// run_wizard put brackets around a member with an operator, so that it stays one operand between
// the commas.
std::optional<wizard_answer> value_list_dialog(const wanted_value& wanted) {
    return ask_items({.title_column = 38,
                      .pattern = {{26, "IN"}, {30, "{"}, {40, ","}, {43, "..."}, {48, "}"}},
                      .add = button(builder_text::value_argument, pattern_row, 33),
                      .item_form = wizard_form::value_item,
                      .example = "IN  (  VALUE,  ...  )",
                      .when_empty = builder_text::select_value,
                      .opening = "{ ",
                      .closing = " }"},
                     wanted, {});
}

// --- ABS ---

std::optional<wizard_answer> abs_dialog(const wanted_value& wanted) {
    const window_owner window =
        open_dialog(5, 18, 37, {{16, "ABS"}, {20, "("}, {29, "or"}, {47, "or"}, {63, ")"}});
    if (!window) return std::nullopt;
    enum { field, literal, expression };
    menu_button buttons[] = {button(builder_text::field_word, pattern_row, 22),
                             button(builder_text::literal_argument, pattern_row, 32),
                             button(builder_text::expression_prompt, pattern_row, 50)};
    std::string argument;
    // Leaving a question gives an empty argument, which shows the buttons again; only a key that
    // is_left knows ends the dialog without an answer.
    while (argument.empty()) {
        const int key = di_get_mode(window.get(), buttons, 0, true, 0);
        if (is_left(key)) return std::nullopt;
        if (key == field) argument = pick_field(wanted, picker_place::dialog).name;
        // As an operand a whole number stays a number even for a date or a time: 29 remains 29 and
        // doesn't become a day of the month.
        if (key == literal)
            argument = ask_literal(wanted.type, {}, literal_place::in_calculation).value_or("");
        if (key == expression)
            argument = run_wizard(wizard_form::arithmetic, wanted, "ABS  (  Expression  )");
    }
    return wizard_answer{"( " + argument + " )"};
}

}  // namespace zorenq
