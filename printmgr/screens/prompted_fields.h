// Input fields that are entered together, and the small windows that ask for options with them.
//
// What a validator has refused never reaches the caller: however the user leaves, such a field has its last
// good text again.
#pragma once

#include <functional>
#include <vector>

#include "printmgr/screens/parts.h"

template <class... Pieces>
field_verdict refuse(const Pieces&... why) {
    mess(why...);
    return field_verdict::refused;
}

struct prompted_field {
    txt prompt;  // at the start of its row; {} for none
    int row, column;
    std::string& value;
    int width;  // one more than is shown
    field_check validate = {};
    txt help = {};
    std::function<bool()> lookup = {};  // true when the user has picked something
    const int* enabled = nullptr;       // 0: only shown
    int longest = 0;                    // of a text that may be longer than the field
};
inline constexpr int number_width = 10, printer_width = 16, form_width = 30, line_width = 50,
                     longest_path = 259;

class prompted_fields {
  public:
    prompted_fields(di_window* in, std::vector<prompted_field> described);  // shows the prompts
    prompted_fields(const prompted_fields&) = delete;
    prompted_fields& operator=(const prompted_fields&) = delete;

    void show() { di_show_screen(window, table); }
    // In order, or with free movement. 0, `di_key_finish` when ended early, or `di_key_cancel`.
    int enter(bool in_order = true);

  private:
    field_verdict judge(std::size_t index);

    di_window* window;
    std::vector<prompted_field> fields;
    std::vector<screen_field> table;
    std::vector<std::string> last_good;
    std::vector<bool> refused;
    bool completed = false;
};

struct option_form {
    std::string title;
    int rows, columns;
    std::vector<prompted_field> fields;
    bool buttons_first = false;
    std::vector<label> labels = {};
};
// With the buttons Accept and Correct; results as by `prompted_fields::enter`.
int run_form(option_form form);
inline bool form_accepted(option_form form) {
    return run_form(std::move(form)) != di_key_cancel;
}
