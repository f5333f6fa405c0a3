// Reports of run-time errors. An error is final for the program: it is shown, written to the shared
// error.log, mailed to the administrator, the open transaction is rolled back, and the run ends through
// `tidy_up`. None of these functions returns. `ioerror`, `execerror` and `miscerror` are in
// lib/program_hooks.h.
#pragma once

#include <string_view>

#include "lib/program_hooks.h"
#include "runtime/program/program_state.h"

[[noreturn]] void suberror(op_link field, long subscript);
[[noreturn]] void log_abort(std::string_view message);
[[noreturn]] void report_zero_division();
void zero_div_error();  // reports only when the installation traps errors, else the division goes on

[[noreturn]] void report_signal(int signal_number, const char* description);
void install_error_reports();

extern std::int16_t _in_error;     // a report is in progress
extern std::int16_t _fatal_error;  // a signal that ends the process at once is being handled; below 0: the
                                   // table changed under the program
extern std::int16_t _fatal_io;     // it came inside a database call
