// What the dispatch loop tells the debugger.
#pragma once

#include "runtime/program/program_state.h"

extern std::int16_t deb_step;  // stop at every statement
extern op_link deb_op;         // the statement marker last passed

bool is_break(op_link routine, op_link marker);
void debug(op_link marker, std::string_view command = {});  // 0: no current statement
