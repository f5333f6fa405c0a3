// The screen on which a where condition is edited as a grid of criteria.
#pragma once

#include "enquiry/builder/model/model.h"
#include "enquiry/builder/where/field_table.h"

namespace zorenq {

// True when the grid was accepted: the lines hold its condition then, and else stay as they are. The table
// gets the rows that the condition needs.
bool wiz_where(text_lines& lines, field_table& fields);

}  // namespace zorenq
