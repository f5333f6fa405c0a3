// The interactive statements that the dispatch loop calls: screens, menus, fields, boxes and areas. In a
// batch run the drawing ones do nothing.
#pragma once

#include "runtime/program/program_state.h"
#include "runtime/screens/showing/show.h"

// `refresh` above 0 refreshes the window; below 0 nothing is cleared, and the review area learns its columns.
void clear_area_statement(const std::uint8_t* op, int refresh);
// Whether the DETAIL runs up to the first field for a record that is in sight. What it shows behind that
// field isn't shown again before the question, or for who leaps over it: a CLEAR in front leaves it there,
// unless it has to take away what the DETAIL has shown just before it.
bool leaves_in_sight(const std::uint8_t* clear);
void disp_bitmap(op_link from, op_link to, op_link file, int options);
void box_statement(const std::uint8_t* op, bool refresh);
void box_character_statement(const std::uint8_t* op, bool refresh);
void refresh_statement(const std::uint8_t* op);
void re_select_statement();
