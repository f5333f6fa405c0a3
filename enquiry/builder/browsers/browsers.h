// The screens in which objects and fields are picked from the dictionary into the enquiry.
#pragma once

#include <string_view>

#include "enquiry/common/picking/dictionary_lists.h"

namespace zorenq {

enum class view_start { top, last_place };
enum class view_mode { fields, aliases };

// Runs the object browser, and from it the field browser. Sets `viewchange` when the model has changed. True
// when the enquiry has a selected field afterwards.
bool view(view_start start, view_mode mode = view_mode::fields);

// Shows the documentation of an object or a field, or a field's validations, page by page.
void show_val(documentation_kind kind, std::string_view name, int dictionary = -1);

}  // namespace zorenq
