// The wizard's screen: menus on the left, the text so far on the right.
#include "enquiry/builder/wizards/expression_wizard.h"

#include <utility>

#include "enquiry/builder/where/typed_words.h"
#include "enquiry/builder/wizards/screen_parts.h"
#include "enquiry/builder/wizards/value_dialogs.h"
#include "lib/character_columns.h"

namespace zorenq {

// Builds a condition or a calculation by running one loop of menus in a full window. Both entry
// functions open that window and pass it to build_text, which repeats take_step on one
// wizard_steps object until the steps are complete or the user leaves. In each round take_step
// redraws the text, offers the menu that the steps allow and lets `ask` fetch the answer from a
// dialog where the choice needs one. An empty string is returned for leaving, for text that is too
// long and for a window that can't be opened.
constexpr int menu_row = 5, menu_width = 30;
constexpr int result_row = 6, result_column = 38, result_width = 42;
constexpr std::size_t result_lines = 15;

static window_owner open_wizard_window(builder_text title, std::string_view example) {
    window_owner window = open_full_window();
    if (!window) return window;
    disp_text(window.get(), title_look, 1, 27, text_of(title));
    disp_text(window.get(), 0, 3, 1, text_of(builder_text::example_label));
    disp_text(window.get(), di_fld_dim, 3, 10,
              example.substr(0, static_cast<std::size_t>(window->width - 10)));
    disp_text(window.get(), 0, menu_row, 57, text_of(builder_text::result_label));
    disp_box(window.get(), 0, menu_row, 36, 17, 1);
    return window;
}

// Breaks between pieces and never inside one, so a piece wider than 42 columns gets a line of its
// own. The width is tested before the blank is added: behind 40 columns a piece of 2 still fits,
// and one of 3 starts a new line. Without pieces there is still one empty line.
static text_lines laid_out(const text_lines& pieces) {
    text_lines lines(1);
    for (const std::string& piece : pieces) {
        if (!lines.back().empty() && text_columns(lines.back() + piece) > result_width) lines.emplace_back();
        lines.back() += piece + ' ';
    }
    return lines;
}

// `keyword` is that of a dialog which is open.
static void show_result(di_window* window, const wizard_steps& steps, std::string_view keyword = {}) {
    text_lines pieces = steps.pieces();
    if (!keyword.empty()) pieces.emplace_back(keyword);
    disp_clear_area(window, result_row, result_column, result_lines, result_width, di_clear_all);
    int row = result_row;
    for (const std::string& line : laid_out(pieces))
        if (!line.empty()) disp_text_sz(window, 0, row++, result_column, line, result_width);
    disp_refresh(window);  // keys are read in other windows, so a line that was only cleared would stay
}

namespace {

enum class outcome { answered, left, cancelled };

}  // namespace

// The step may hold an earlier answer, which is offered.
static outcome ask(wizard_step& step, const wanted_value& wanted) {
    std::optional<wizard_answer> answer;
    switch (step.id) {
        case choice::field:
        case choice::arithmetic_field: {
            const picked_field picked = pick_field(wanted, picker_place::wizard);
            if (picked.cancelled) return outcome::cancelled;
            // An empty name leaves `answer` unset, which counts as left: the menu comes back,
            // while Cancel above ends the wizard.
            if (!picked.name.empty()) answer = {picked.name};
            break;
        }
        case choice::literal:
        case choice::arithmetic_literal: {
            const auto place =
                step.id == choice::literal ? literal_place::alone : literal_place::in_calculation;
            if (const auto literal = ask_literal(wanted.type, step.answer.text, place)) answer = {*literal};
            break;
        }
        case choice::input: answer = input_dialog(wanted, step.answer.entries); break;
        case choice::substring: answer = substring_dialog(wanted, step.answer.entries); break;
        case choice::concat: answer = concat_dialog(wanted, step.answer.entries); break;
        case choice::in: answer = value_list_dialog(wanted); break;
        default: answer = abs_dialog(wanted); break;
    }
    if (!answer) return outcome::left;
    step.answer = std::move(*answer);
    return outcome::answered;
}

// False when the user leaves the wizard.
static bool take_step(di_window* window, wizard_steps& steps, const wanted_value& wanted) {
    show_result(window, steps);
    std::vector<choice> offered = steps.menu();
    offered.insert(offered.end(), {choice::go_back, choice::cancel});
    const choice chosen = select_menus(offered, menu_row, 0, menu_width);
    // select_menus also gives Go Back for the cancel key and when its window can't be opened, so
    // with no step to take back both end the wizard instead of looping.
    if (chosen == choice::cancel || (chosen == choice::go_back && steps.empty())) return false;
    std::optional<wizard_step> step = chosen == choice::go_back ? steps.go_back() : wizard_step{chosen};
    if (!step) return true;
    if (needs_answer(step->id)) {
        // The keyword is only shown, not added; if the dialog is left, the next round draws the
        // text without it.
        show_result(window, steps, entry_of(step->id).keyword);
        // Left means back to the menu, with the step not added; cancelled ends the wizard.
        if (const outcome result = ask(*step, wanted); result != outcome::answered)
            return result == outcome::left;
    }
    steps.add(std::move(*step));
    return true;
}

static std::string build_text(di_window* window, wizard_form form, const wanted_value& wanted) {
    wizard_steps steps(form, wanted.type);
    while (!steps.complete()) {
        if (!take_step(window, steps, wanted)) return {};
        // After this break the steps may be incomplete, and the test below then gives an empty
        // text.
        if (laid_out(steps.pieces()).size() > result_lines) {
            tell_user(builder_text::no_more_space);
            break;
        }
    }
    const std::string text = joined(steps.pieces());
    // The limit itself is refused: 287 columns pass, 288 don't.
    if (!steps.complete() || text_columns(text) >= longest_wizard_text) {
        tell_user(builder_text::criteria_too_long);
        return {};
    }
    // A member of a set is a single operand.
    return form == wizard_form::value_item && steps.has_operator() ? "( " + text + " )" : text;
}

std::string run_wizard(wizard_form form, const wanted_value& wanted, std::string_view example) {
    const window_owner window = open_wizard_window(builder_text::where_wizard_title, example);
    return window ? build_text(window.get(), form, wanted) : std::string();
}

static column_type askexptype() {
    // In the order of the buttons below, because the key is used as the index: 1, the second
    // button, gives numeric.
    constexpr column_type types[] = {column_type::alpha, column_type::numeric, column_type::time,
                                     column_type::date};
    constexpr int row = box_button_row;
    menu_button buttons[] = {
        button(builder_text::alpha_choice, row, 2), button(builder_text::numeric_choice, row, 9),
        button(builder_text::time_choice, row, 18), button(builder_text::date_choice, row, 24)};
    const int key = ask_in_box(text_of(builder_text::expression_type_question), buttons, 0);
    return key < 0 ? any_type : types[key];
}

std::string wiz_calculation(const field_table& fields, column_type& type) {
    const window_owner window =
        open_wizard_window(builder_text::calculation_wizard_title, "Field  =  Expression ");
    // `type` is the caller's variable, so the chosen type stays there even if the user then leaves
    // the wizard.
    if (!window || (type == any_type && (type = askexptype()) == any_type)) return {};
    return build_text(window.get(), wizard_form::calculation, {fields, type});
}

}  // namespace zorenq
