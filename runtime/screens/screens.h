// The interactive statements that the dispatch loop calls: screens, menus, fields, boxes and areas. In a
// batch run the drawing ones do nothing.
#pragma once

#include "runtime/program/program_state.h"
#include "runtime/screens/showing/show.h"

void clear_statement(const std::uint8_t* op, bool refresh);
void disp_bitmap(op_link from, op_link to, op_link file, int options);
void box_statement(const std::uint8_t* op, bool refresh);
void box_character_statement(const std::uint8_t* op, bool refresh);
void refresh_statement(const std::uint8_t* op);
void re_select_statement();
