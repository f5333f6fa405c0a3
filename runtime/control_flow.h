// What the dispatch loop calls for conditions and choices.
#pragma once

#include "runtime/program/program_state.h"

// SWITCH: the CASE that matches, else where the walk goes on without one.
op_link switch_case(const std::uint8_t* op);
// IF-THEN-ELSE in an expression: leaves the value of one of its two chains.
void choose_value(const std::uint8_t* op);
