// The end of a run.
#pragma once

#include <algorithm>

#include "runtime/program/program_state.h"

// Thrown by the end of a program that runs as a child in the same process: its caller goes on behind the
// call. So does a service, as long as `api_jmp_ok` is set.
struct run_ended {};

extern bool zor_api_server;  // the run is a service: see runtime/qob/service.h
extern bool api_jmp_ok;

// What the program's caller gets to know of `exit_status`: a shell keeps eight bits, and 256 would be a
// success.
inline std::int16_t status_of_main() {
    return std::clamp<std::int16_t>(exit_status, 0, 255);
}

void end_run(int status);  // `tidy_up` of the interpreter
// A step of its own, as it reports a transaction that is still open: the rest is released all the same.
void close_program_files();
void free_program();
// For a run that goes on after a fatal error: a library whose loading or library-init it broke off is loaded
// anew when it is called again.
void free_unfinished_libraries(main_program& main);
bool is_beta_release();

extern std::string status_file;  // zorspl -r: receives the exit status when it exists and is empty
