// What a screen has drawn for a record. Its DETAIL runs anew for each one, and what it doesn't draw then goes
// away: that told something about another record.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/program/program_state.h"

struct accept_desc;
struct di_field;

// A value for di_drawing_for while the DETAIL runs, above all before it.
std::uint32_t new_drawing();
std::uint32_t last_drawing();

// The current screen has drawn a record as `di_drawing_for`. `around` is the step or routine in which it did
// so, whose own drawings stay.
void remove_other_records(std::uint32_t around);
// Empties all that the current screen shows of a record, except for its labels and boxes.
void clear_drawn_values();
// The current routine ends in its caller's window: what it leaves there is the caller's.
void leave_drawn_to_caller();

std::string text_in_sight(di_field& field);
// Each field knows the input whose value it shows. Whatever has changed that value since, statements, a list
// or another page, the user sees it before he confirms it.
void note_shown(di_field* field, const accept_desc& input, bool applies);
void note_closed(const accept_desc& input);  // by its WHEN, and so not shown
// What a routine of `table` has shown of its field `from`, it has returned into this one.
void note_returned(const std::uint8_t* table, op_link from, op_link field, op_link subscript);
void show_changed_fields();
void show_opened_fields();  // that were closed when they were drawn, or passed by the user
