// What the dispatch loop calls for conditions and choices.
#pragma once

#include "runtime/program_state.h"

// The operation after which a chain of AND and OR goes on once `truth` is known.
const std::uint8_t* skip_cond_chain(const std::uint8_t* op, bool truth);
// SWITCH: the CASE that matches, else where the walk goes on without one.
op_link switch_case(const std::uint8_t* op);
// IF-THEN-ELSE in an expression: leaves the value of one of its two chains.
void choose_value(const std::uint8_t* op);
// Whether a numeric field can store the value: its sign, and no digits cut in front.
bool can_hold(field_desc desc, double value);
