// The windows of the dialogs, and the short questions.
#include "enquiry/common/picking/questions.h"

#include "painter/report/dialogs/dialogs.h"
#include "painter/report/model/texts.h"

namespace painter::report {

// Both functions below that ask something hand over this same table; its entries are plain numbers
// in the order that question_texts declares.
constexpr question_texts questions = {
    static_cast<int>(pnt_text::no_window), static_cast<int>(pnt_text::yes_help),
    static_cast<int>(pnt_text::no_help), static_cast<int>(pnt_text::cancel_help)};

// A failure is already reported here, so a caller only has to test whether the window is empty.
window_owner open_dialog(int rows, int columns, int row, int column, std::string_view title) {
    window_owner window = open_owned_window(0, rows, columns, row, column, title);
    if (!window) info_str(text_of(pnt_text::no_window));
    return window;
}

// The cast goes by number: the values of confirmation must match what ask_confirmation returns.
confirmation confirm(std::string_view question, bool default_yes) {
    return static_cast<confirmation>(
        ask_confirmation(questions, text_of(pnt_text::confirm_title), question, default_yes));
}

std::optional<std::string> ask_object() {
    return ask_name(questions, text_of(pnt_text::object_prompt));
}

}  // namespace painter::report
