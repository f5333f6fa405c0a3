// The dialogs behind the wizard's words INPUT, SUBSTRING, CONCAT, IN and ABS. Each gives what follows its
// word, or none when the step is to be undone. `entries` are those of an earlier answer, or empty.
#pragma once

#include <optional>

#include "enquiry/builder/model/model.h"
#include "enquiry/builder/wizards/questions.h"

namespace zorenq {

std::optional<wizard_answer> input_dialog(const wanted_value& wanted, text_lines entries);
std::optional<wizard_answer> substring_dialog(const wanted_value& wanted, text_lines entries);
std::optional<wizard_answer> concat_dialog(const wanted_value& wanted, text_lines entries);
std::optional<wizard_answer> value_list_dialog(const wanted_value& wanted);
std::optional<wizard_answer> abs_dialog(const wanted_value& wanted);

}  // namespace zorenq
