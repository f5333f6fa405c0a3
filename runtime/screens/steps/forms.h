// FORM-ENTRY screens, on which all fields are live at once.
#pragma once

#include "runtime/program/walk_stop.h"
#include "runtime/screens/entry/step_progress.h"

// Gives every field of a new record its default, before the user enters it.
void preset_form_defaults(op_link routine, step_progress& progress);
// The same again, for those that still hold theirs, once statements have run.
void renew_form_defaults(op_link routine, step_progress& progress);
// Runs a field's BEFORE-ACCEPT. Where it still holds its default it has that again behind it, whatever was
// stored there: as on other screens, where the default is offered last.
walk_stop run_before_accept(op_link routine, const accept_desc& input, step_progress& progress);
// Before an existing record is corrected.
void note_form_values(op_link routine, step_progress& progress);

// Before the CONFIRM, passes what the user hasn't: `walk_ended`, or the stop at which he must go on. Fields
// of an existing record that nobody has changed aren't checked again.
walk_stop pass_rest_of_form(op_link routine, step_progress& progress);
// A field that the user has passed by an arrow or the finish key, though a copy can't keep its value; else
// `walk_ended`.
walk_stop old_value_in_copy(op_link routine);
// The operation that follows in a DETAIL, behind an input and its ON ERROR block, too, by the way that its
// conditions lead now.
op_link next_on_way(op_link operation);
// Enables and greys fields and buttons as their WHEN conditions say now.
void refresh_whens(op_link routine);
