// The debugger of 4GL programs, as the rest of the runtime calls it. Only programs compiled with -d have the
// statement markers at which it stops. A batch run never stops in it.
#pragma once

#include <string_view>

#include "runtime/program/program_state.h"

// Stops at a statement marker (0: no current statement) and reads commands, the given one first, until the
// program is to go on.
void debug(op_link marker, std::string_view command = {});
// The dispatch loop has reached a marker: stops when a breakpoint, a step or a watch says so.
void pass_marker(const std::uint8_t* op);

// Runs the current program's main procedure; one that is compiled for debugging stops before and behind it.
void run_program(op_link main_routine);
// After a run-time error. False when the program is not one to debug.
bool debug_error();

void free_debug_environ();  // of the current program
void install_plan_window();

// Keeps how the caller is being stepped while a child program runs in its process.
class saved_debug {
  public:
    saved_debug();
    ~saved_debug();
    saved_debug(const saved_debug&) = delete;
    saved_debug& operator=(const saved_debug&) = delete;

  private:
    std::int16_t step;
    int count;
};
