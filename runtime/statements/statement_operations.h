// The statement operations: what each takes from the table, which routine it calls, and how the result steers
// the walk.
#pragma once

#include "runtime/program/program_state.h"

// Carries out a statement and returns the operation after which the walk goes on.
const std::uint8_t* run_statement(const std::uint8_t* op);

// DO. False when the user escaped out of the called screen and the call hands that on: the walk ends.
bool call_routine(const std::uint8_t* op, bool with_parameters);

// The marker that a program compiled for debugging has before each statement.
void pass_marker(const std::uint8_t* op);

extern std::int16_t sub_screen;  // a called screen was left by escape, and its call hands that upwards
extern std::int16_t ref_rev;     // the review area must be drawn anew
extern std::int16_t re_enter;    // how the next field is entered, see RE-ENTER
extern std::int16_t escape;      // the user is leaving a screen
extern std::int16_t conf_esc;    // `escape` as the last step left it
