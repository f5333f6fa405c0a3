// The letters and numbers in which the user gives a type, and the case and the justification of an input.
// Three forms ask for them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "enquiry/builder/model/model.h"
#include "lib/values/column_type.h"

namespace zorenq {

// M, D, A, S, T or N, in either case. Nothing stands for no type.
std::optional<column_type> type_of_letter(std::string_view typed);
std::string letter_of_type(column_type type);

// U, L, or nothing.
std::optional<letter_case> case_of_letter(std::string_view typed);
std::string letter_of_case(letter_case wanted);

// Nothing counts as 0, which is no justification.
std::optional<int> justify_of(std::string_view typed);

}  // namespace zorenq
