// The current row of the running screen, whether it comes from a selection or straight from the screen's
// object.
#pragma once

#include "runtime/program/program_state.h"
#include "runtime/select/select.h"

bool has_current_row(op_link routine);
// Reads the current record again into the fields. False with `iserrno`.
bool reread_row(op_link routine, bool lock);
// Puts the selection's current row into the fields again, as it is stored now where that can be known.
bool current_row_into_fields(op_link routine);
op_link selected_fields();  // the field list of the selection's first object; 0: all

// The next row that passes the user's filters, moved into the fields; false when there is none.
bool scr_fetch(sel_direction direction);
