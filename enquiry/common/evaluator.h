// Runs the chains of the expression compiler on the value stack, for the enquiry runner and both generators.
// Fields and aggregates are known by the numbers that the program gave when they were compiled.
#pragma once

#include <cstdint>
#include <optional>

#include "compiler/expressions/expressions.h"
#include "lib/values/column_type.h"
#include "lib/values/value_format.h"
#include "runtime/functions/functions.h"
#include "runtime/select/value_joins.h"

struct program_values {
    void (*push_field)(std::uint32_t number, code_link subscript) = nullptr;
    void (*push_aggregate)(std::uint32_t number) = nullptr;
    field_argument (*field)(std::uint32_t number, bool) = nullptr;  // for a function that takes one
    report_argument (*report)(std::uint32_t) = nullptr;             // null: no line and page number
    // Runs an operation that only this program emits, and gives the one after which to go on.
    code_link (*own_operation)(code_link operation) = nullptr;
};

inline field_argument argument_for(const std::uint8_t* first, int occurs, field_desc desc, column_type type) {
    return {first, static_cast<std::uint16_t>(occurs), static_cast<std::uint16_t>(bytesize(desc)), desc,
            type};
}

// Before anything is compiled. It empties the compiler's areas and sets the word classes of the 4GL.
void start_evaluator(const operand_supplier& operands, const program_values& values);

// A column's value, which remembers its decimals for comparisons.
void push_column(const std::uint8_t* value, field_desc desc, column_type type);
double compared_number(int entry);  // of the value stack

// Adds its value to the stack, or that of the operations before `end`. A condition empties the stack first.
void run_chain(code_link chain, code_link end = 0);
void evaluate(code_link chain);  // leaves its value as the only entry
double number_of(code_link chain);
bool chain_holds(code_link condition);
bool chain_holds(code_link condition, std::span<const chain_part> fulfilled);  // these comparisons do
// Whether the comparison has one of these outcomes (cmp_less | cmp_equal). With what is divided by zero it
// has none.
bool numbers_stand(double a, int outcomes, double b);
long subscript_value(code_link chain);  // leaves the stack as it is

// The operation after which to go on when a comparison, AND or OR has this result.
code_link skip_op(code_link condition, bool truth);

// What an assignment's operator does on the value stack: null for = and TO, none for a word that is no such
// operator.
using stack_operation = void (*)();
std::optional<stack_operation> assignment_operation(word_id id);

bool is_only(code_link chain, op_code code);  // the chain is one operation, of this kind
