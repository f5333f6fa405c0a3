// The form for the list options of one field, and for what describes an input.
#pragma once

#include "enquiry/builder/model/model.h"

namespace zorenq {

// Of an array the form begins at this occurrence, and steps through the others.
void mod_field(enq_field& field);

}  // namespace zorenq
