// The end of a run.
#pragma once

#include "runtime/program/program_state.h"

// Thrown by the end of a program that runs as a child in the same process: its caller goes on behind the
// call.
struct program_ended {};

void end_run(int status);  // `tidy_up` of the interpreter
void free_program();
bool is_beta_release();

extern std::string status_file;  // zorspl -r: receives the exit status when it exists and is empty
