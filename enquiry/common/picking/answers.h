// One-line answers with a default, at a row and column of a window.
#pragma once

#include <string>
#include <string_view>

#include "display/display.h"

// Questions that belong together, for as long as it lives. When the user finishes one of them early, those
// that follow take their defaults without asking; no others do.
class answer_series {
  public:
    answer_series() { begin_anew(); }
    ~answer_series() { begin_anew(); }
    answer_series(const answer_series&) = delete;
    answer_series& operator=(const answer_series&) = delete;
    void begin_anew();  // after a wrong answer
};
extern bool sel_mouse;  // a click elsewhere ends an answer with di_key_mouse_select
// The answer is one of a form in which the user moves freely: `getanswer` and `getdanswer1` give di_key_close
// for the finish key and di_key_down for the down and right arrows, and take a single blank as no answer.
extern bool modify;
extern bool answer_finished;  // the latest answer was ended by the finish key, whether or not it was typed

// All three give the answer's length, or a key code: cancel, previous, up (for left too) or a click; `answer`
// then stays as it was. It may be the default itself. A width of 0 reaches to column 77. A default that is
// longer than the width comes back whole when it is not typed over.

// Insists on an answer.
int getanswer(di_window* window, int row, int column, int width, std::string_view default_answer,
              std::string& answer);
// Takes an empty answer, and blanks for one. The down and right arrows give di_key_down.
int getdanswer(di_window* window, int row, int column, int width, std::string_view default_answer,
               std::string& answer);
// Takes an empty answer. Its field is set to the right, and it ignores the mouse. Nothing here calls it.
int getdanswer1(di_window* window, int row, int column, int width, std::string_view default_answer,
                std::string& answer);

// 1 yes, 0 no, or cancel, previous, up or down.
int getyn(di_window* window, int row, int column, bool default_yes);
constexpr int yes_or_no_text = 15252;  // its complaint, which the program has among its texts
