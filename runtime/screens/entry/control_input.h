// Check boxes and radio buttons under the user's hand, and the values that they stand for.
#pragma once

#include "runtime/screens/entry/field_input.h"

// As accept_field. A value is stored as soon as it is chosen; with `at_once` that happens before any key.
input_end accept_control(const accept_desc& input, bool at_once);

// Whether the value is the box's checked or unchecked one, or that of a button of the group.
bool control_value_ok(const accept_desc& input, const checked_value& value);

// The DEFAULT if the control can show it; else the unchecked value, or the first button's.
checked_value control_default(const accept_desc& input);

checked_value check_box_value(const accept_desc& input, bool checked);
