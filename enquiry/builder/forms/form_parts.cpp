// Checks of input fields, and the run of a form with Accept and Correct.
#include "enquiry/builder/forms/form_parts.h"

#include <algorithm>

#include "enquiry/common/picking/answers.h"
#include "enquiry/common/picking/questions.h"
#include "lib/letter_case.h"

namespace zorenq {

// Asks a question in a box, runs a form with its buttons, and judges single entries, which the
// checks may also rewrite because they get the text by reference.
int ask_in_box(std::string_view question, std::span<menu_button> buttons, int preset) {
    const window_owner window =
        open_question_box({}, question, static_cast<int>(builder_text::cant_define_window));
    if (!window) return di_key_cancel;
    for (;;) {
        const int key = di_get_mode(window.get(), buttons, preset, true, 0);
        if (key >= 0) return key;
        // A timeout counts as cancelling; other negative keys just ask again.
        if (key == di_key_cancel || key == di_key_timeout) return di_key_cancel;
    }
}

// The message comes before the replacement, so the user still sees the wrong entry while reading
// it.
field_verdict refuse_entry(std::string& value, builder_text complaint, const std::string& replacement) {
    tell_user(complaint);
    value = replacement;
    return field_verdict::refused;
}

field_verdict ynbool(std::string& value) {
    // An empty entry is written out as a no.
    if (value.empty()) value = "N";
    if (is_yes(value) || upper_case(value) == "N") return field_verdict::accepted;
    return refuse_entry(value, builder_text::yes_or_no_only, "N");
}

bool run_form(di_window* window, std::span<screen_field> fields, int button_row) {
    auto buttons = accept_menu(window, button_row);
    return is_accepted(di_get_form(window, fields, buttons, 0, default_form_proc, 0));
}

}  // namespace zorenq
