// Clauses that display, input, screen and report statements share.
#pragma once

#include <string>

#include "compiler/output/emission.h"

// [IS] colour [ON background] into two 3-byte operands; `background` may be null where there is none.
enum class colour_result { good, error, function_key_follows };
struct colour_rules {
    bool may_be_same = false;      // the same literal twice is accepted
    bool keys_may_follow = false;  // ON may start a function-key block; the word behind it is then read next
};
colour_result docolor(std::uint8_t* foreground, std::uint8_t* background, colour_rules rules = {});
void colours_once(std::uint8_t* foreground,
                  std::uint8_t* background);  // the same, reported when given before

// The edit mask of a value that shows as blank, or without its decimals, when it is zero.
std::string make_blank_pic(field_desc desc, column_type type, bool blank_when_zero,
                           bool blank_decimals_when_zero);

inline constexpr text_kind text_untranslated{};

// An alphanumeric expression in a chain of its own, which becomes a translatable text of that kind when it is
// one literal. Anything else is reported as `error`, leaves 0 and returns false.
bool text_chain(code_link& chain, text_kind kind, int error);
bool text_clause(std::uint8_t* operand, text_kind kind, int error);  // [IS] text into a 3-byte operand

// A condition whose operands are all numbers or all texts, into a 3-byte operand.
void when_clause(std::uint8_t* operand);

code_link literal_text_chain(std::string_view text, text_kind kind);  // a text of the compiler's own

void box_around_window(code_link box);  // gives a box_rec the sides of the current routine's window

// A picture stands in the statement, so that one from the dictionary is read and dropped.
extern bool have_pic;
