// Two questions in windows of their own, which the enquiry builder and the report painter both ask.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "display/widgets/owned_window.h"

// The numbers of the asking program's texts.
struct question_texts {
    int no_window;
    int yes_help, no_help, cancel_help;
};

// A window in the middle of the screen that shows the question, with room for buttons in its fourth row.
window_owner open_question_box(std::string_view title, std::string_view question, int no_window_text);

// Yes, No or Cancel: 1, 0 or -1.
int ask_confirmation(const question_texts& texts, std::string_view title, std::string_view question,
                     bool yes_preselected);

// The question of a Find command. None when it is not answered.
std::optional<std::string> ask_name(const question_texts& texts, std::string_view prompt);
