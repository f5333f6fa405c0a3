// The statement operations: what each takes from the table, which routine it calls, and how the result steers
// the walk.
#pragma once

#include "runtime/screens/screen_state.h"

// Carries out a statement and returns the operation after which the walk goes on.
const std::uint8_t* run_statement(const std::uint8_t* op);

// DO. False when the user escaped out of the called screen and the call hands that on: the walk ends.
bool call_routine(const std::uint8_t* op, bool with_parameters);
