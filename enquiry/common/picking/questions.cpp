// The confirmation box and the question of Find.
#include "enquiry/common/picking/questions.h"

#include <algorithm>

#include "display/text_width.h"
#include "display/widgets/menus.h"
#include "enquiry/common/picking/answers.h"
#include "lib/site/message_texts.h"

// Puts a question into a window of its own and turns the answer into a plain result. Both askers
// get their window here; when it can't be opened, the caller's message is shown and the empty
// owner makes them report that there is no answer. A confirmation goes through open_question_box
// and reads a row of buttons, while a name is typed into a box as wide as the screen. The asking
// function holds the owner, so the window lasts until the answer is known.
static window_owner open_question(int no_window_text, int rows, int columns, int row,
                                  std::string_view title) {
    window_owner window = open_owned_window(0, rows, columns, row, (DISP_COLS - columns) / 2, title);
    if (!window) info_str(lang_trans(no_window_text));
    return window;
}

window_owner open_question_box(std::string_view title, std::string_view question, int no_window_text) {
    constexpr int rows = 5, first_row = 9, least_columns = 24, margin = 2;
    stop_exit_all();
    // A question of 30 columns gets a box of 34, one of 10 gets 24 so that the buttons have room.
    // The limit of DISP_COLS keeps the left column from going below zero.
    const int columns = std::min(std::max(text_width(question) + 2 * margin, least_columns), DISP_COLS);
    window_owner window = open_question(no_window_text, rows, columns, first_row, title);
    if (window) disp_text(window.get(), 0, 1, margin, question);
    return window;
}

int ask_confirmation(const question_texts& texts, std::string_view title, std::string_view question,
                     bool yes_preselected) {
    constexpr int button_row = 3;
    // The values are positions in `buttons`, so both must keep the same order.
    enum { yes_button, no_button };
    const window_owner window = open_question_box(title, question, texts.no_window);
    if (!window) return -1;
    menu_button buttons[] = {{button_row, 2, common_text::yes, texts.yes_help},
                             {button_row, 9, common_text::no, texts.no_help},
                             {button_row, 15, common_text::cancel, texts.cancel_help}};
    int choice = di_get_mode(window.get(), buttons, yes_preselected ? yes_button : no_button, true, 0);
    // These keys choose nothing, so the menu goes on from its current button and not from the
    // preselected one.
    while (choice == di_key_up || choice == di_key_down || choice == di_key_mouse_select ||
           choice == di_key_lookup)
        choice = di_get_mode(window.get(), buttons, current_menu_opt, false, 0);
    return choice == yes_button ? 1 : choice == no_button ? 0 : -1;
}

std::optional<std::string> ask_name(const question_texts& texts, std::string_view prompt) {
    constexpr int rows = 5;
    const window_owner window = open_question(texts.no_window, rows, DISP_COLS, 18, {});
    if (!window) return std::nullopt;
    disp_box(window.get(), 0, 0, 0, rows, window->width);
    disp_text(window.get(), 0, 2, 2, prompt);
    std::string name;
    if (getdanswer(window.get(), 2, 11, 0, "", name) <= 0) return std::nullopt;
    return name;
}
