// The lines of a screen's review area, counted from 0, and the mark on the current one.
#pragma once

#include "runtime/program/program_state.h"

void arrowon(op_link routine);
void arrowoff(op_link routine);
void clr_rev(op_link routine, int first_line, int last_line);
