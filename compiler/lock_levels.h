// Whether the current record of an indexed object is held locked at a place in the program. The compiler
// follows the branches of the code and warns about an UPDATE or DELETE of a record that may not be locked.
#pragma once

#include "compiler/emission.h"

void new_lock_level();  // at the start of a branch
void pop_lock_level();  // at its end: what the branch changed then holds only on some paths
// Settles the innermost level where branches meet (false) or behind a statement that leaves it (true).
void clear_sub_lock_level(bool left);
void pop_all_lock_levels();  // at the start of a section

void flag_lock(code_link object, bool locked);  // a read or write of an object
void flag_unlock_all();
void check_record_lock(code_link object);

// The innermost level's entry for an object, for LOOK-UP, which leaves it as it was. An object without an
// entry counts as locked.
enum class lock_state : signed char { unlocked = 0, locked = 1, on_some_paths = -1 };
lock_state object_lock_state(code_link object);
void restore_lock_state(code_link object, lock_state state);
