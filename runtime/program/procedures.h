// Runs screens, menus and procedures: their frames, locals, parameters and return values.
#pragma once

#include "runtime/program/program_state.h"

// How a routine is called. `arguments` and `targets` are lists in the table of the program that is current at
// the call; a routine of another program is run with that program current and the calling one as `caller`.
struct call_settings {
    int flags = 0;                        // do_flags
    op_link modes = 0, initial_mode = 0;  // 0: the routine's own; none
    op_link arguments = 0, targets = 0;
    prg_rec* caller = nullptr;
};
// DO. `exit_status` is the routine's afterwards.
void do_procedure(op_link routine, const call_settings& how = {});

// A routine of a component library, or one that the next library on the search path may replace.
void do_external_procedure(op_link routine, const call_settings& how);
void recalc_shl_path_num();  // ZORPATH has changed

void load_params(op_link routine, scr_frame& frame, op_link arguments, prg_rec* caller);
void return_params(op_link routine, scr_frame& frame, op_link targets, prg_rec* caller);

void procedure(op_link routine);

extern std::string return_file;  // zorspl -p: receives the main procedure's return values
// A CALL starts this program in a process of its own, perhaps a job of the batch queue. It tells so, and
// which parameters are values, in that variable: '1' for each of them, '0' for a text.
extern bool started_by_call;
extern std::string passed_values;
inline constexpr const char* passed_values_variable = "ZORCALLVALUES";
