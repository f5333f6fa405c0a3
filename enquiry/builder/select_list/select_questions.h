// The two questions of the select-list editor.
#pragma once

#include <string>

namespace zorenq {

enum class alias_choice { cancelled, calculation, field };
// Asks how a field of an aliased object is to be selected, and does that in the model.
alias_choice ask_calc(const std::string& field, const std::string& alias);

enum class calculation_choice { remove, modify, cancel };
calculation_choice confirmyncm();

}  // namespace zorenq
