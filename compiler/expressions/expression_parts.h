// Operands as operations: what the compilers of expressions, functions and control statements emit alike.
#pragma once

#include <span>

#include "compiler/expressions/expressions.h"

inline constexpr field_desc reference_desc = binary_desc(8),
                            show_mode_desc = make_desc(fd_binary | fd_signed, 8, 0),
                            small_number_desc = binary_desc(1);

// The type word of a literal as a table keeps it, a binary integer, from the scanner's for a number.
field_desc literal_desc(field_desc desc);
// The literal in the storage that its type word asks for.
code_link put_number_bytes(double value, field_desc desc);

code_link push_number_literal(double value, field_desc desc);
// A literal of four bytes that holds a link, for the operations that push references.
code_link push_reference(int code, std::uint32_t reference, field_desc desc = reference_desc);
void push_mode(std::int32_t mode);
code_link push_field(code_link field, code_link object, code_link subscript);
code_link push_function(int code, int arguments);  // function_code; the arguments stand before it

inline field_desc mode_desc(std::int32_t mode) {
    return mode == -1 ? show_mode_desc : reference_desc;
}

// Makes each {ts '...'} the local time, once a DATE-TIME is named or to take the value.
void settle_timestamps();

int getfunction(word_id id);
int get_if_value();

// Warnings in programs. note_short_date is for the date that is the current word, and check_short_date for
// the value that it has become a part of.
void check_comparisons(code_link condition);
void check_compared(code_link field, double value, int outcomes);  // of op_condition
void check_compared(code_link field, std::string_view text, int outcomes);
void check_moment(code_link field, code_link value);  // the value compiled last, which is set into it
// These return true after a warning: of a value with what it is compared with, and of one that is added to or
// taken from seconds since 1970.
bool check_beside(column_type other, const value_shape& value);
bool check_sum(column_type other, const value_shape& value);
// Of a condition that chooses among the object's records, in a loop that changes these fields.
void check_record_condition(code_link condition, code_link object, std::span<const code_link> changed);
void note_year();  // for the number that is the current word
void note_short_date();
void check_short_date();
code_link pushed_field(code_link operation);  // 0 when it pushes none
