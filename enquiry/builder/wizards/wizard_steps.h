// The grammar of the expression wizard: which choices may follow those made so far, and what Go Back undoes.
// It knows no screen.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/where/field_table.h"
#include "lib/values/column_type.h"

namespace zorenq {

enum class wizard_form { condition, arithmetic, string_item, value_item, calculation };

enum class choice {
    // The ways out of every menu
    go_back,
    cancel,
    // Groups, which only lead to another menu
    relationship,
    function,
    expression,
    arithmetic_function,
    arithmetic_operator,
    // Words
    less,
    less_equal,
    greater,
    greater_equal,
    not_equal,
    equal,
    negation,
    like,
    between,
    between_and,
    left_bracket,
    right_bracket,
    negative,
    divide,
    multiply,
    plus,
    minus,
    remainder,
    // Words that a dialog completes
    input,
    in,
    substring,
    concat,
    abs,
    arithmetic_abs,
    // Values that are asked for
    field,
    literal,
    arithmetic_field,
    arithmetic_literal,
    expression_end,
};

struct choice_entry {
    choice id;
    builder_text label;
    const char* keyword = "";
    builder_text help{};
};
const choice_entry& entry_of(choice id);

// Whether the choice leads to a question or a dialog.
bool needs_answer(choice id);

struct wizard_answer {
    std::string text;
    std::vector<std::string> entries{};  // of a dialog, to fill it again
};

struct wizard_step {
    choice id;
    wizard_answer answer{};
};

class wizard_steps {
  public:
    wizard_steps(wizard_form form, column_type type) : form_(form), type_(type) {}

    bool empty() const { return steps_.empty(); }
    bool complete() const { return complete_; }
    // The next menu, without Go Back and Cancel.
    std::vector<choice> menu() const;

    // The AND of a BETWEEN follows its first value by itself.
    void add(wizard_step step);
    // Takes the last step back. When it gives a step, that one's answer is to be asked for again.
    std::optional<wizard_step> go_back();

    // The keywords and answers in order.
    std::vector<std::string> pieces() const;
    bool has_operator() const;

  private:
    bool awaits_and() const;
    std::vector<choice> first_menu() const;
    std::vector<choice> menu_after_operand() const;
    wizard_step take_last();

    wizard_form form_;
    column_type type_;
    std::vector<wizard_step> steps_;
    bool complete_ = false;
};

}  // namespace zorenq
