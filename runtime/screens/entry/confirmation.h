// The questions that end a step: the CONFIRM, and whether an entry is really to be cancelled.
#pragma once

#include "runtime/program/program_state.h"

enum confirm_answer : int { confirm_go_back = -1, confirm_no = 0, confirm_yes = 1 };

// `record` is a confirm_rec; `mode_flags` are those of the step's mode, -1 in a menu.
confirm_answer get_conf(op_link record, int mode_flags);

// True when the entry is to be cancelled.
bool conf_backout();
// What the user wants who has left all screens before he has come to the step's end. `leaves` also stands for
// a lost line: the step isn't to be stored. Who `stays` after all goes back to his field.
enum class leave_answer { not_asked, stays, leaves };
leave_answer leaves_step(int mode_flags);
