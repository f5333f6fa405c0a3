// Whether the current record of an indexed object is held locked at a place in the program. The compiler
// follows the branches of the code and tells about an UPDATE or DELETE of a record that may not be locked.
#pragma once

#include "compiler/output/emission.h"

enum class lock_state : signed char { unlocked = 0, locked = 1, on_some_paths = -1 };

void new_lock_level();  // at the start of a branch
void pop_lock_level();  // at its end: what the branch changed then holds only on some paths
// Settles the innermost level where branches have met (false) or behind a statement that leaves it (true).
void clear_sub_lock_level(bool left);
void pop_all_lock_levels();  // at the start of a section

// Notes a read or write of an object. The result is its state before, `locked` when the level didn't know it.
lock_state flag_lock(code_link object, bool locked);
void restore_lock(code_link object, lock_state before);
void flag_unlock_all();
void check_record_lock(code_link object);
