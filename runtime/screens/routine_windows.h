// The window that a routine runs in: its own, or its caller's.
#pragma once

#include "runtime/program/program_state.h"

enum class routine_window { own, callers };

// Fills in the frame's window and origins. The frame isn't the current one yet.
routine_window open_routine_window(scr_frame& frame);

extern std::int16_t need_ref_all;  // redraw all windows; -1: later
