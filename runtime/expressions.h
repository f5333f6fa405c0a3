// The part of the dispatch loop that evaluates expressions.
#pragma once

#include "runtime/program_state.h"

// Walks the expression operations from `op` on. Null at the chain's end, else the first operation that is
// none.
const std::uint8_t* evaluate(const std::uint8_t* op);

// The address of a field as an operation names it; without a detour for the plain ones.
std::uint8_t* addressed(const std::uint8_t* field, op_link link, op_link subscript, op_link object);
void push_literal(const std::uint8_t* op);
