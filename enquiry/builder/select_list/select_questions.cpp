// How a field of an aliased object is selected, and what is to become of a calculation.
#include "enquiry/builder/select_list/select_questions.h"

#include <algorithm>
#include <optional>

#include "compiler/definitions/name_checks.h"
#include "enquiry/builder/forms/form_parts.h"
#include "enquiry/builder/model/model.h"
#include "enquiry/common/picking/answers.h"

namespace zorenq {

namespace {

using enum builder_text;

// Asks in what form a field of an aliased object goes into the select list, and whether a
// calculation is to be removed or modified. ask_calc opens the window and has alias_answers
// collect the answers; select_as_answered writes them to the model only after the accept button,
// so cancelling adds nothing. One alias_answers object lives through the whole dialogue, so the
// correct button starts again from the answers given before. confirmyncm stands apart from this
// and just reports the button.
struct alias_answers {
    di_window* window;
    bool as_calculation = true, with_prefix = true;
    std::string name{};
    std::optional<answer_series> series{};  // begins anew after a wrong answer

    int ask_yes_no(int row, int column, bool& answer) const {
        const int key = getyn(window, row, column, answer);
        if (key >= 0) answer = key != 0;
        return key;
    }

    // The name of a selected field would turn that into the calculation.
    int ask_name() {
        // Moving up or cancelling returns at once without a check. An entered name or the down key
        // must pass both tests, or the question is put again.
        for (;;) {
            const int key = getdanswer(window, 5, 26, longest_name, name, name);
            if (key < 0 && key != di_key_down) return key;
            const enq_field* const taken = checkname(name) == name_good ? getfield(name) : nullptr;
            if (checkname(name) == name_good && !(taken && taken->selected)) return 0;
            tell_user(invalid_name);
            series.emplace();
        }
    }

    // False when the user has cancelled.
    bool ask_all() {
        enum { calculation_step, prefix_step, name_step };
        // The prompt starts in column 2, so one of 30 characters ends in column 31 and the answer
        // stands in column 33, after one blank.
        const int first_column =
            3 + static_cast<int>(std::string_view(text_of(make_calculation_prompt)).size());
        series.emplace();
        // The limit is worked out anew after each step, because the first answer decides it:
        // without a calculation the loop ends after the prefix (step 2), with one after the name
        // (step 3).
        for (int step = calculation_step; step <= (as_calculation ? name_step : prefix_step);) {
            const int key = step == calculation_step ? ask_yes_no(3, first_column, as_calculation)
                            : step == prefix_step    ? ask_yes_no(4, 47, with_prefix)
                                                     : ask_name();
            if (key == di_key_cancel || key == di_key_previous) return false;
            // Up on the first question stays there.
            step = key == di_key_up ? std::max(step - 1, 0) : step + 1;
        }
        return true;
    }
};

}  // namespace

static alias_choice select_as_answered(const alias_answers& answers, const std::string& field,
                                       const std::string& alias) {
    if (answers.as_calculation) {
        // The calculation consists of the field alone: "sales" with alias "c" gives "c.sales", or
        // "sales" without the prefix.
        add_field(answers.name, {}, true).expression = {answers.with_prefix ? alias + '.' + field : field};
        return alias_choice::calculation;
    }
    const enq_field& first = add_field(field, answers.with_prefix ? alias : "", true);
    // Without the prefix the qualifier is emptied on every occurrence that is found, not just on
    // the one add_field returned. Occurrences count from 1.
    for (int occurrence = 1; !answers.with_prefix && occurrence <= first.occurrences; occurrence++)
        if (enq_field* node = occurrence_of(first, occurrence)) node->alias_qualifier.clear();
    return alias_choice::field;
}

alias_choice ask_calc(const std::string& field, const std::string& alias) {
    const window_owner window = open_wide_window(8, 15);
    if (!window) return alias_choice::cancelled;
    show_centred(window.get(), title_look, 1, text_of(ask_calculation_heading));
    show_prompt(window.get(), 3, 2, make_calculation_prompt);
    show_prompt(window.get(), 4, 13, prefix_alias_prompt);
    show_prompt(window.get(), 5, 2, calculation_name_prompt);
    auto buttons = accept_menu(window.get(), 7);
    for (alias_answers answers{window.get()}; answers.ask_all();) {
        int choice = 0;
        do {
            choice = di_get_mode(window.get(), buttons, accept_button, true, 0);
            if (is_accepted(choice)) return select_as_answered(answers, field, alias);
            if (choice == di_key_cancel) return alias_choice::cancelled;
        } while (choice != correct_button);
    }
    return alias_choice::cancelled;
}

calculation_choice confirmyncm() {
    // The buttons must stand in the order of calculation_choice, since the index of the chosen one
    // is cast to it. A negative result is a key that chose none, and counts as cancel.
    std::array buttons{menu_entry(remove_button, {}, box_button_row, 2),
                       menu_entry(modify_button, {}, box_button_row, 10),
                       menu_entry(builder_text::cancel_label, cancel_help, box_button_row, 19)};
    const int choice =
        ask_in_box(text_of(remove_or_modify), buttons, static_cast<int>(calculation_choice::modify));
    return choice < 0 ? calculation_choice::cancel : static_cast<calculation_choice>(choice);
}

}  // namespace zorenq
