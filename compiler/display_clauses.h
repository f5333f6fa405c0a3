// Clauses that display, input, screen and report statements share.
#pragma once

#include <string>

#include "compiler/emission.h"

// [IS] colour [ON background] into two 3-byte operands; `background` may be null where there is none.
enum class colour_result { good, error, function_key_follows };
struct colour_rules {
    bool must_differ = false;      // the same literal twice is an error
    bool keys_may_follow = false;  // ON may start a function-key block, which is left to be read
};
colour_result docolor(std::uint8_t* foreground, std::uint8_t* background, colour_rules rules);

// The edit mask of a number that shows as blank, or without its decimals, when it is zero.
std::string make_blank_pic(field_desc desc, bool blank_when_zero, bool blank_decimals_when_zero);

// A text of a statement, in a chain of its own that becomes a translatable text when it is one literal.
// Reports a number as `error` and leaves 0; not 0 after an error.
int text_chain(code_link& chain, char kind, int error);
