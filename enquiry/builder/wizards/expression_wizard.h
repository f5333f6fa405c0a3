// Builds a condition or a value step by step from menus.
#pragma once

#include <string>
#include <string_view>

#include "enquiry/builder/wizards/questions.h"

namespace zorenq {

constexpr int longest_wizard_text = 288;  // in columns

// The text that was built; empty when the user has left.
std::string run_wizard(wizard_form form, const wanted_value& wanted, std::string_view example);

// The same for a calculation. It asks for the type when that is `any_type`.
std::string wiz_calculation(const field_table& fields, column_type& type);

}  // namespace zorenq
