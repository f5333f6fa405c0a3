// The interactive statements that the dispatch loop calls: screens, menus, fields, boxes and areas. In a
// batch run the drawing ones do nothing.
#pragma once

#include "runtime/program/program_state.h"

void clr_box(op_link from, op_link to, int mode, bool end_exclusive, int refresh);
void disp_bitmap(op_link from, op_link to, op_link file, int option_1, int option_4, int option_8);
void do_draw_box(const std::uint8_t* op);  // BOX
void box_character(int row, int column, int character, bool refresh);
void refresh_statement(const std::uint8_t* op);

// The user's part of a routine: 0, -1 when it was cancelled, or the operation at which the walk goes on.
int proc_confirm(op_link confirm, op_link routine, int mode_flags);
void menu(op_link routine);
int proc_screen(op_link routine, int call_flags, op_link initial_mode);
void show(op_link routine, op_link statements);
void show_prompts(op_link routine);
