// What the builder's menus and forms are put together from.
#pragma once

#include <span>
#include <string_view>

#include "display/widgets/dialogs.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/program/windows.h"
#include "enquiry/common/form_fields.h"
#include "enquiry/common/picking/answers.h"

namespace zorenq {

// Without a row it follows the entry before it.
inline menu_button menu_entry(builder_text label, builder_text help, int row = -1, int column = 0) {
    return {.row = static_cast<std::int16_t>(row),
            .col = static_cast<std::int16_t>(column),
            .label_number = static_cast<int>(label),
            .help_number = static_cast<int>(help)};
}

inline void tell_user(builder_text text) {
    message_str(text_of(text));
}
inline void show_prompt(di_window* window, int row, int column, builder_text text) {
    disp_text(window, 0, row, column, text_of(text));
}
// On row 1.
inline void show_heading(di_window* window, int column, builder_text text) {
    disp_text(window, title_look, 1, column, text_of(text));
}

// A question in a box in the middle of the screen, with buttons on `box_button_row`. The button's index, or
// di_key_cancel.
constexpr int box_button_row = 3;
int ask_in_box(std::string_view question, std::span<menu_button> buttons, int preset);

// The check of a Y or N field: nothing is N.
field_verdict ynbool(std::string& value);
// Shows the message, puts the text into the field, and keeps the cursor there.
field_verdict refuse_entry(std::string& value, builder_text complaint, const std::string& replacement = {});

// Shows the fields with Accept and Correct on a row. True when they were accepted, or corrected to the end.
bool run_form(di_window* window, std::span<screen_field> fields, int button_row);

}  // namespace zorenq
