// Questions that are asked on a line of the screen, not in a form. Rows and columns count from 1.
#pragma once

#include <string>
#include <string_view>

#include "mail/desk/message/screen_services.h"
#include "mail/oldscreen/message_line.h"

inline constexpr int question_row = 22, second_question_row = 23;
inline constexpr int answered_no = 0, answered_yes = 1;

// Asks until the answer is Y or N, with the complaint, if any, after each other one. Below 0: a key code.
inline int ask_yes_or_no(WINDOW* window, int row, int col, std::string_view default_answer,
                         const char* complaint) {
    for (;;) {
        std::string answer;
        if (const int key = getdanswer(window, row, col, 1, default_answer, answer); key < 0) return key;
        if (answer == "Y" || answer == "y") return answered_yes;
        if (answer == "N" || answer == "n") return answered_no;
        if (complaint) message_str(complaint);
    }
}
