// FIND: the user types a key, and the screen's selection goes there.
#pragma once

#include "runtime/program/program_state.h"

struct accept_desc;

// 1: there is a row to show; 0: none was found; -1: cancelled, or the screen has no selection.
inline constexpr int find_cancelled_on_row = 2;  // of the screen's object, which may have changed meanwhile
int find(op_link routine);

// Whether the field (field_rec) of an ACCEPT with this WHEN chain is part of the key that orders the screen's
// selection: 1 ascending, -1 descending, 0 not.
int keyfield(op_link field, op_link when_chain);
// Whether the program gives this part of a key, or keeps it from the user.
bool is_fixed_key_part(const accept_desc& input);
