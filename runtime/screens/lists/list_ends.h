// What happens when the user reaches an end of the running screen's rows.
#pragma once

#include "runtime/program/program_state.h"

// Say so on the message line, with the database error that ended the rows if there was one.
void at_start();
void at_end();

// Starts the selection again, with `rebuild` also its sort, and shows its first row or page.
void pos_at_start(op_link routine, bool rebuild);
