// Expressions as the interpreter runs them. A chain of the table is translated when it first runs, into steps
// for which addresses, scales and conversions are already chosen. The table stays as it is, and shared.
//
// 1. Steps work on the value stack, except that its top entry, when that is a number, may be "in hand":
//    in a register and not on the stack. Where it is, is known for every step when it is translated.
// 2. A condition leaves its result on the stack, so nothing is in hand where a jump starts or lands.
// 3. Steps hold addresses in the table and the data area of their program, and last as long as those.
//    Locals are found through `scr` each time.
#pragma once

#include <memory>
#include <vector>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"
#include "lib/values/packed_numbers.h"
#include "runtime/program/program_state.h"
#include "runtime/select/value_joins.h"

struct formula;

// How a number is stored. Binary fields, which nearly all numbers are, are converted in line.
enum class number_form : std::uint8_t { constant, binary_2, binary_4, binary_6, binary_8, packed, other };

// A field, an element of an array, or a literal.
struct operand {
    std::uint8_t* address = nullptr;  // of the first element; null for a local
    union {
        double scale = 1;  // of a field: 10 to the power of its decimals
        double constant;
    };
    std::int64_t sign_bit = 0;  // of a signed binary field of up to six bytes
    std::unique_ptr<formula> subscript;
    packed_field* packed = nullptr;
    std::uint32_t local_start = 0, local_end = 0;  // in the frame's locals
    op_link field = 0;
    field_desc desc = 0;
    std::uint16_t size = 0, count = 0;  // of its elements
    number_form form = number_form::other;
    column_type type = column_type::numeric;
    bool fixed = true;  // neither local nor subscripted: `address` is all there is to it
};

enum class action : std::uint8_t {
    load,  // the operand into the hand
    // The hand is the left side, the operand the right one.
    add,
    subtract,
    multiply,
    divide,
    remainder,
    compare,
    // The top of the stack is the left side, the hand the right one.
    add_to_stacked,
    subtract_from_stacked,
    multiply_stacked,
    divide_stacked,
    remainder_of_stacked,
    put_down,  // the hand onto the stack, with the operand's type letter
    pick_up,
    // With nothing in hand.
    push_text,
    push_looked_up,
    compare_texts,  // the operand with that of the next step, `compared_text`
    compared_text,
    compare_stacked,
    jump,
    operation,  // one that gains nothing by being translated, carried out from the table
    walk,       // the rest of an inner chain, from an operation that is no expression
};

struct formula_step {
    action what;
    std::uint16_t flags = 0;                  // of a comparison
    std::uint32_t if_true = 0, if_false = 0;  // how many steps a comparison or jump leaves out
    op_link source = 0;                       // the operation in the table
    operand with = {};
};

struct formula {
    std::vector<formula_step> steps;
    bool ends_in_hand = false;
    bool only_compares = false;  // a load and a comparison are all there is
    op_link rest = 0;            // of `translate_leading`
};

// While a field is validated, the value as entered stands in for it (`lu_fld`). A formula that is
// translated `with_entered` serves that one occasion.
enum class field_values { stored, with_entered };

// These throw `bad_table_link` for a chain that runs in a circle or contains itself.
formula translate_chain(op_link chain);
// The expression operations that a chain begins with; `rest` is the first operation that is none.
formula translate_leading(op_link chain, field_values values);
formula translate_part(op_link first, op_link end);  // the operations before `end`
// A condition in which these comparisons hold, whatever they compare.
formula translate_fulfilled(op_link condition, std::span<const chain_part> fulfilled);
operand translate_field(op_link field, op_link subscript, op_link object);

// Whether `translate_leading` takes such an operation.
bool is_expression(int code);
