/*
 * Provides the pieces from which the lists are built: a window of full width, buttons with
 * translated labels, and a form that asks for one line. Both the window and the form come with
 * their own handling of failure, so callers get a usable window or a trimmed answer.
 */
#include "painter/screen/browsers/browser_parts.h"

#include <algorithm>

#include "lib/program_hooks.h"
#include "lib/text.h"
#include "painter/screen/editors/form.h"
#include "painter/screen/program/session.h"

namespace painter::screen {

window_owner open_list_window() {
    constexpr int rows = 23;
    window_owner window = open_owned_window(0, rows, DISP_COLS, 0, 0, {});
    if (window) return window;
    acknowledge(text_of(screen_text::no_form_window));
    tidy_up(status_failed);
}

painter::list_command button(int command, screen_text label, std::optional<screen_text> help) {
    return {command, text_of(label), help ? text_of(*help) : ""};
}

std::optional<std::string> ask_line(screen_text title, screen_text prompt, const answer_check& check) {
    constexpr int rows = 4, columns = 57, usual_column = 18;
    // A long prompt moves the input to the right and makes it shorter: 20 characters put it in
    // column 21 and leave it 57 - 2 - 21 = 34 columns.
    const int input_column = std::max<int>(usual_column, 1 + trimmed(text_of(prompt)).size());
    form_input answer(columns - 2 - input_column);
    answer.checks_others = true;  // so that an answer that was never typed is checked too
    answer.check = [&](form_input&) {
        // The check sees the trimmed answer, the same text that is returned at the end.
        const auto complaint = check ? check(std::string(trimmed(answer.text()))) : std::nullopt;
        if (complaint) mess(text_of(*complaint));
        return !complaint;
    };
    form question(title, rows, columns);
    question.line(1, prompt, input_column, answer);
    if (!question.run_with_buttons()) return std::nullopt;
    return std::string(trimmed(answer.text()));
}

}  // namespace painter::screen
