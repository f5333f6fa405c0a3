// FIND: the user types a key, and the screen's selection goes there.
#pragma once

#include "runtime/program/program_state.h"

struct accept_desc;

enum class find_result {
    found,  // there is a row to show
    not_found,
    cancelled,         // also when the screen has no selection
    cancelled_on_row,  // of the screen's object, which may have changed meanwhile
};
find_result find(op_link routine);
// Whether that asks for anything in the current mode.
bool asks_for_key(op_link routine);

// Whether the field (field_rec) of an ACCEPT with this WHEN chain is part of the key that orders the screen's
// selection: 1 ascending, -1 descending, 0 not.
int keyfield(op_link field, op_link when_chain);
// Whether the program gives this part of a key, or keeps it from the user.
bool is_fixed_key_part(const accept_desc& input);
