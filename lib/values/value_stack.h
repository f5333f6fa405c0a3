// The stack on which every expression is evaluated, and the comparisons that the whole system shares. Numbers
// are doubles; texts are referred to in place, so their bytes must stay unchanged until the entry is used.
#pragma once

#include <cmath>
#include <cstdint>
#include <string_view>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"
#include "lib/values/number_tables.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"

union stack_entry {
    double number;
    const std::uint8_t* text;
};

inline constexpr int stack_size = 200;
extern stack_entry stack[stack_size];
extern field_desc st_desc[stack_size];   // fd_float for a number, the length of a text
extern column_type st_type[stack_size];  // `numeric` for every computed number
extern int sp;                           // the top entry, -1 when there is none

[[noreturn, gnu::cold]] void stackoflow();
[[noreturn, gnu::cold]] void operror();

inline void push_number(double value, column_type type = column_type::numeric) {
    if (sp >= stack_size - 1) stackoflow();
    ++sp;
    stack[sp].number = value;
    st_desc[sp] = fd_float;
    st_type[sp] = type;
}
inline void push_text(const std::uint8_t* text, field_desc length, column_type type = column_type::alpha) {
    if (sp >= stack_size - 1) stackoflow();
    ++sp;
    stack[sp].text = text;
    st_desc[sp] = length;
    st_type[sp] = type;
}

// A field or a table's literal as it is stored.
inline void pushfld(const std::uint8_t* field, field_desc desc, column_type type) {
    if (!is_numeric(desc)) return push_text(field, desc, type);
    double value;
    get_val(field, desc, value);
    push_number(value, type);
}
inline void i_pushfld(const std::uint8_t* field, field_desc desc, column_type type) {
    pushfld(field, desc, type);
}
inline void d_pushfld(const std::uint8_t* field, field_desc desc, column_type type) {
    pushfld(field, desc, type);
}
// A value of the program's own: the address of a double for a numeric type word, else that of a text.
void pushlit(const void* value, field_desc desc);

// Pops the expression's only value into a field.
void store(std::uint8_t* field, field_desc desc, column_type type);

// Replaces the two top entries by a result. `left` is the lower one.
inline void replace_operands(int left, double result) {
    stack[left].number = result;
    st_desc[left] = fd_float;
    st_type[left] = column_type::numeric;
}
inline int pop_right_operand() {
    if (sp < 1) operror();
    return --sp;
}

inline void neg() {
    if (sp < 0) operror();
    stack[sp].number = -stack[sp].number;
    st_desc[sp] |= fd_signed;
}
// What is left of a large amount must not keep its error: 799000000.30 - 719000000.10 is 80000000.20, and
// 1138724.2746 - 1138715.1296 rounds to 9.15.
double small_rest(double magnitude, double rest);
inline double without_error_of(double amount, double rest) {
    constexpr double coarse = 1e4;  // where half of a rest's fourth decimal can look like less
    const double magnitude = std::fabs(amount);
    const bool is_exact = magnitude < coarse || std::fabs(rest) >= magnitude / 2;
    if (is_exact) [[likely]]
        return rest;
    return small_rest(magnitude, rest);
}
inline double sum_of(double a, double b) {
    return without_error_of(a, a + b);
}
inline double difference_of(double a, double b) {
    return without_error_of(a, a - b);
}
inline void add() {
    const int left = pop_right_operand();
    replace_operands(left, sum_of(stack[left].number, stack[left + 1].number));
}
inline void sub() {
    const int left = pop_right_operand();
    replace_operands(left, difference_of(stack[left].number, stack[left + 1].number));
}
inline void mul() {
    const int left = pop_right_operand();
    replace_operands(left, stack[left].number * stack[left + 1].number);
}
// 0 for what rounding has left of it, as 45.3 - 45.1 - 0.2, which nothing can be divided by. A decimal that
// is as small stays.
double exact_zero(double number);
void divide();  // by zero: calls `zero_div_proc` and leaves the dividend
void rem();     // has the sign of the dividend: -7 rem 3 is -1

// On truth values; since C++ has taken the plain names. They return the result, too.
int stack_and();  // nothing here calls these three: compiled conditions jump
int stack_or();
int stack_not();

extern void (*zero_div_proc)();

enum compare_flag : std::uint16_t {
    cmp_decides = 0x0001,        // return without pushing when the result decides the chain of conditions
    cmp_false_decides = 0x0002,  // a false result does, not a true one
    cmp_is_like = 0x0004,        // the top entry is a LIKE pattern
    cmp_collating = 0x0008,      // texts by the collating sequence
    cmp_bytes = 0x0010,          // texts by their bytes, whatever `def_cmp_collate` says
    cmp_keep_stack = 0x0020,     // the result replaces the operands; without it, the whole stack
    cmp_ignore_case = 0x0040,
    cmp_equal = 0x1000,  // outcomes that count as true
    cmp_greater = 0x2000,
    cmp_less = 0x4000,
};
int compare(std::uint16_t flags);
extern std::uint32_t def_cmp_collate;  // added to the flags of text comparisons that choose no order

// Whether the flags name the outcome: below 0, 0 or above 0.
inline bool counts_as_true(int order, int flags) {
    return flags & (order < 0 ? cmp_less : order > 0 ? cmp_greater : cmp_equal);
}

// Below 0, 0 or above 0. Numbers are equal when they differ by no more than the error of a sum, at least
// 2e-8; trailing blanks and what follows a NUL byte don't count in texts.
inline int cmp(double a, double b) {
    const double difference = a - b, error = decimal_error(std::fabs(a));
    return difference < -error ? -1 : difference > error ? 1 : 0;
}
int cmp(std::string_view a, std::string_view b);
int cmp(std::string_view a, std::string_view b, std::uint16_t flags);  // as the flags choose
int cmp(const stack_entry& a, const stack_entry& b, field_desc desc_a, field_desc desc_b);
int cmpalpha(std::string_view a, std::string_view b);
int cmpalpha_nocase(std::string_view a, std::string_view b);
int cmp_like(std::string_view value, std::string_view pattern,
             bool ignore_case);  // 0 when it matches, else -1

inline std::string_view text_view(const std::uint8_t* text, int length) {
    return {reinterpret_cast<const char*>(text), static_cast<std::size_t>(length)};
}
// The text of a stack entry.
inline std::string_view stack_text(int entry) {
    return text_view(stack[entry].text, st_desc[entry]);
}

void scale(double& value, int places);  // times ten to the power of `places`
