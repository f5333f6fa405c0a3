// What the builder's menus and forms are put together from.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "display/widgets/dialogs.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/program/windows.h"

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

// What a field's check tells the form.
enum field_verdict { field_refused = -1, field_accepted = 0, field_missing = 1, field_changed_others = 3 };

// The text of an input field. One that is longer than the field stays whole until it is typed over. It must
// not be moved once `field` has been called.
class form_text {
  public:
    using check = std::function<int(form_text& value)>;

    explicit form_text(int width, std::string_view text = {});
    void set(std::string_view text);
    std::string text() const;
    bool is_yes() const;
    screen_field field(int row, int column, check validate = {}, builder_text help = {});

  private:
    std::vector<char> buffer;
    std::string whole, shown;
};

inline const char* yes_no(bool yes) {
    return yes ? "Y" : "N";
}
// The check of a Y or N field: nothing is N.
int ynbool(form_text& value);
// Shows the message, puts the text into the field, and keeps the cursor there.
int refuse_entry(form_text& value, builder_text complaint, std::string_view replacement = {});

inline bool is_accepted(int form_result) {
    return form_result == 0 || form_result == di_key_finish;
}
// Shows the fields with Accept and Correct on a row. True when they were accepted, or corrected to the end.
bool run_form(di_window* window, std::span<screen_field> fields, int button_row);

}  // namespace zorenq
