// The confirmation box and the question of Find.
#include "enquiry/common/picking/questions.h"

#include <algorithm>

#include "display/widgets/menus.h"
#include "display/widgets/owned_window.h"
#include "enquiry/common/picking/answers.h"
#include "lib/site/message_texts.h"

static window_owner open_question(const question_texts& texts, int rows, int columns, int row,
                                  std::string_view title) {
    window_owner window = open_owned_window(0, rows, columns, row, (DISP_COLS - columns) / 2, title);
    if (!window) info_str(lang_trans(texts.no_window));
    return window;
}

int ask_confirmation(const question_texts& texts, std::string_view title, std::string_view question,
                     bool yes_preselected) {
    constexpr int least_columns = 24, margin = 2, button_row = 3;
    constexpr int yes_label = 4, no_label = 5, cancel_label = 7;
    enum { yes_button, no_button };
    stop_exit_all();
    const int columns =
        std::min(std::max(static_cast<int>(question.size()) + 2 * margin, least_columns), DISP_COLS);
    const window_owner window = open_question(texts, 5, columns, 9, title);
    if (!window) return -1;
    disp_text(window.get(), 0, 1, margin, question);
    menu_button buttons[] = {{button_row, 2, yes_label, texts.yes_help},
                             {button_row, 9, no_label, texts.no_help},
                             {button_row, 15, cancel_label, texts.cancel_help}};
    int choice = di_get_mode(window.get(), buttons, yes_preselected ? yes_button : no_button, true, 0);
    while (choice == di_key_up || choice == di_key_down || choice == di_key_mouse_select ||
           choice == di_key_lookup)
        choice = di_get_mode(window.get(), buttons, current_menu_opt, false, 0);
    return choice == yes_button ? 1 : choice == no_button ? 0 : -1;
}

std::optional<std::string> ask_name(const question_texts& texts, std::string_view prompt) {
    constexpr int rows = 5;
    const window_owner window = open_question(texts, rows, DISP_COLS, 18, {});
    if (!window) return std::nullopt;
    disp_box(window.get(), 0, 0, 0, rows, window->width);
    disp_text(window.get(), 0, 2, 2, prompt);
    std::string name;
    if (getdanswer(window.get(), 2, 11, 0, "", name) <= 0) return std::nullopt;
    return name;
}
