// The part of the dispatch loop that evaluates expressions.
#pragma once

#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/program/table_access.h"

// Walks the expression operations from `op` on. Null at the chain's end, else the first operation that is
// none.
const std::uint8_t* evaluate(const std::uint8_t* op);

// Calculates from left to right with plain numbers as far as they go, without the value stack. `rest` is
// where the walk goes on: null at the chain's end, and `op` itself when it starts with something else.
struct calculation {
    const std::uint8_t* rest;
    double value;
};
calculation calculate(const std::uint8_t* op);

// Goes on from there to the chain's end. Its values are on the value stack then, or its only one is a number
// that never went there.
struct chain_result {
    bool in_hand;
    double number;
};
chain_result finish_chain(const std::uint8_t* op, calculation begun);

inline chain_result evaluate_chain(op_link chain) {
    const std::uint8_t* const op = table_at(chain);
    const calculation result = calculate(op);
    if (!result.rest && sp < 0) return {true, result.value};
    return finish_chain(op, result);
}

// The address of a field as an operation names it; without a detour for the plain ones.
inline std::uint8_t* addressed(const std::uint8_t* field, op_link link, op_link subscript, op_link object) {
    if ((subscript | object) != 0 || is_local(field)) return field_addr(nullptr, link, subscript, object);
    curr_sub = 0;
    return dhead + link_in(field, field_rec::f_addr);
}
