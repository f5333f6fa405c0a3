// What the editors' forms are made of: labels, inputs that know whether the user changed them, and the checks
// and help windows that several forms share.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "enquiry/common/form_fields.h"
#include "lib/text.h"
#include "painter/screen/model/screen_texts.h"

namespace painter::screen {

// A value that is longer than its input is shown as far as it fits and can't be edited.
class form_input {
  public:
    explicit form_input(int length, std::string_view start = {});
    form_input(const form_input&) = delete;
    form_input& operator=(const form_input&) = delete;

    std::string text() const { return typed; }
    void set(std::string_view value) { typed = value; }
    void reset() { typed = original; }
    bool changed() const { return text() != original; }
    bool is_yes() const { return ::is_yes(typed); }

    // False keeps the cursor in the input. What the source already had is not checked, unless the check is
    // about other inputs too.
    std::function<bool(form_input& input)> check;
    bool checks_others = false;
    std::string help_line;
    std::function<void()> help;  // for the help key
    int editable;

  private:
    friend class form;
    bool passes();

    int characters;
    std::string typed, original;
    bool refused = false;
};

class form {
  public:
    form(screen_text title, int rows, int columns);

    void label(int row, int column, screen_text text, std::uint32_t look = 0);
    void place(int row, int column, form_input& input);  // in the order in which the cursor visits them
    // The label in column 1, and the input on the same row.
    void line(int row, screen_text text, int input_column, form_input& input);

    // The cursor starts in the first input, and the finish key accepts the form. Leaving the last input
    // accepts it too, or leads to Accept and Correct on the last row. False when cancelled.
    bool run() { return show(false); }
    bool run_with_buttons() { return show(true); }

  private:
    bool show(bool with_buttons);
    bool is_sound();

    screen_text title;
    int rows, columns;
    std::vector<::screen_text> labels;
    std::vector<screen_field> fields;
    std::vector<form_input*> inputs;
};

// Shows the complaint and gives false.
bool refuse(std::string_view complaint);
bool refuse(screen_text complaint);
// Cuts the input to its first letter, in upper case, which must be one of the two. It may be empty.
bool is_either_letter(form_input& input, char one, char other);
bool yesnoval(form_input& input);
bool fits_in_quotes(form_input& input);
bool is_text_or_function(form_input& input);  // for options and help texts

// A Y or N input for a `clause_bit`.
class bit_input : public form_input {
  public:
    // Without `bits` it starts empty.
    bit_input(int length, int its_bit, std::optional<int> bits);
    int applied_to(int bits) const;  // an empty answer leaves them

  private:
    int bit;
};

// True for Yes.
bool agrees_to(screen_text question);
// Stays at the bottom of the screen until Enter is pressed.
void show_help_window(std::string_view text);

}  // namespace painter::screen
