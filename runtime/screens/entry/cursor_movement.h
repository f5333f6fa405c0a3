// Where the arrow keys and the mouse lead on a screen or menu: by the places of its fields and options, not
// by the order of their statements.
//
// `list` is the first operation of the statements; `kind` is op_accept to move between fields and options,
// op_option for options alone. The result is an operation: `current` when there is no other.
#pragma once

#include "runtime/program/program_state.h"

struct accept_desc;

op_link top_left(op_link list);  // the first option in reading order, 0 when there is none

op_link right_arrow(op_link list, op_link current, int kind);
op_link left_arrow(op_link list, op_link current, int kind);
op_link down_arrow(op_link list, op_link current, int kind);
op_link up_arrow(op_link list, op_link current, int kind);
op_link arrow_target(int key, op_link list, op_link current, int kind);  // by a di_key_code of the four

op_link mouse_moved(op_link routine, op_link list, op_link current, int kind);
bool is_pointed_at(const accept_desc& input);
