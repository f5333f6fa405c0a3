// The inputs that say how a value is shown, which the forms of fields and of expressions share.
#pragma once

#include <functional>
#include <optional>

#include "lib/values/column_type.h"
#include "painter/screen/editors/form.h"
#include "painter/screen/rewriting/rewriter.h"

namespace painter::screen {

inline constexpr int value_column = 28, value_length = 27, answer_length = 7;

struct shown_value {
    field_desc desc = 0;
    column_type type = column_type::numeric;
    bool changed = false;  // in this form
};

class value_inputs {
  public:
    // `value` describes what is shown, as far as the form has come; none while there is nothing. Without
    // `bits` the Blank answers start empty.
    value_inputs(const pnt_item& item, std::optional<int> bits,
                 std::function<std::optional<shown_value>()> value);

    // Each of these writes what the user changed.
    void write_attributes(text_position item) const;
    void write_picture(text_position item) const;
    void write_blanks(text_position item) const;

    form_input attributes, picture;
    bit_input blank_when_zero, blank_decimals;

  private:
    bool allows_blank(form_input& answer) const;
    void show_pic_help() const;

    int old_attributes, old_bits;
    std::function<std::optional<shown_value>()> value;
};

// Adds or removes a clause without operands when its bit differs.
void write_bit(text_position item, word_id keyword, int bit, int old_bits, int bits);

}  // namespace painter::screen
