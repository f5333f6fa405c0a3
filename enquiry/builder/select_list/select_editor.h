// The screen on which fields are selected and deselected, and objects, aliases and calculations are added.
#pragma once

#include <string_view>

namespace zorenq {

// Opens on the fields of the entry with these names, or without them on the list of objects. True when the
// model has changed.
bool sel_obj_fld(std::string_view name = {}, std::string_view object = {});

}  // namespace zorenq
