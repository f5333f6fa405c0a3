// FORM-ENTRY screens, on which all fields are live at once.
#pragma once

#include "runtime/program/walk_stop.h"

// Gives every field its default, before a new record is entered.
void preset_form_defaults(op_link routine);
// Checks every field before the CONFIRM: `walk_ended`, or the stop at which the user must go on.
walk_stop check_form_fields(op_link routine);
// Enables and greys fields and buttons as their WHEN conditions say now.
void refresh_whens(op_link routine);
