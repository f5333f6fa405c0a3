// The values that a field allows or refuses: the lists of the program, and the one of a customisation.
#pragma once

#include "runtime/screens/entry/accept_desc.h"

// Whether the value passes all lists of the input. With `report` a list that it fails is shown.
bool passes_value_lists(const accept_desc& input, const checked_value& value, bool report);

// The list that best tells the user what to type, for a help line of that size; empty when there is none.
std::string value_list_help(const accept_desc& input, std::size_t size);
