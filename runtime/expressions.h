// Evaluates expressions, for the dispatch loop, for SELECT and for the SQL server.
#pragma once

#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/formulas.h"

// Evaluates the expression operations from `op` on, onto the value stack. Null at the chain's end, else the
// first operation that is none.
const std::uint8_t* evaluate(const std::uint8_t* op);

void evaluate_part(op_link first, op_link end);  // the operations before `end`
// The same as `condition_holds`, but these comparisons do hold.
bool holds_with(op_link condition, std::span<const chain_part> fulfilled);

// Runs a formula. Returns the number that it ends with in hand, if it does; all else is on the value stack.
double calculate(const formula& expression);

inline void calculate_onto_stack(const formula& expression) {
    const double number = calculate(expression);
    if (expression.ends_in_hand) push_number(number);
}

// The number that a formula leaves on top, taken off the stack.
inline double number_from(const formula& expression) {
    const double number = calculate(expression);
    if (expression.ends_in_hand) return number;
    if (sp < 0 || !is_numeric(st_desc[sp])) operror();
    return stack[sp--].number;
}
