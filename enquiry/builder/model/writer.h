// Turns the model into the text of an enquiry file. What refers to a field that is no longer selected is left
// out, and so is a field of an update or insert that has no value: the file could not be read with them.
#pragma once

#include <string>

#include "enquiry/builder/model/model.h"

namespace zorenq {

// An enquiry without objects is its comments alone. Values of an insert that need a name get one, and so
// do fields that need a prefix.
std::string enquiry_text();

// Replaces the file that was read. False after the message "Can't overwrite": the old file is whole then.
bool store_enquiry(const std::string& text);

bool has_list_section();  // titles, totals and the like, which only a list can keep

// Only the list generator sorts by one occurrence of an array, or by a count or a sum.
bool needs_list_to_sort(const enq_field_ref& key);
// ORDER BY would choose another last row of each group, whose plain fields are shown.
bool sorts_groups_in_list();

}  // namespace zorenq
