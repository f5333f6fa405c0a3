// How the compilers size a value that is displayed or printed, which decides its width on either canvas.
#pragma once

#include "enquiry/common/expression_text.h"

namespace painter {

// The first operand of an expression, behind the brackets that open before it.
struct first_operand {
    word_id id = 0;
    int brackets = 0;
    bool is_field = false;  // a name without a sign
    bool is_negative_number = false;

    // Brackets leave a value as it is, but each counts as a term.
    bool is_all_of(const expression_size& size) const { return size.terms == brackets + 1; }
};
// Of the expression that starts with the next word. The reader stays where it is.
first_operand peek_operand();

// Of the numeric literal that is the current word. The compilers count no zeros that say nothing, so 1.50 is
// as wide as 1.5.
operand_size size_of_number();

// A plain value keeps its size; any other number gets a sign and a digit to spare.
field_desc shown_descriptor(const expression_size& size, bool is_plain);

}  // namespace painter
