// Walks chains of operations: every expression, condition and statement body of a 4GL program is one. The
// statements' own routines (statements.h) call it again for the chains inside them.
#pragma once

#include <string>
#include <string_view>

#include "runtime/program/walk_stop.h"

// Its caller acts on the operation that has stopped the walk, and may go on with the one behind it, or
// returns it to its own caller. Values that the chain pushes stay on the value stack.
walk_stop proc(op_link start);

// Runs a statement group inside a loop, a routine or an event: as `proc`, and `take_user_steps` carries out
// the user steps at which the walk stops. `routine` is the screen_rec that the group belongs to.
walk_stop take_user_steps(op_link routine, op_link first, walk_stop stop, int mode_flags);
inline walk_stop proc_group(op_link routine, op_link first, int mode_flags) {
    const walk_stop stop = proc(first);
    return stop.at_operation() ? take_user_steps(routine, first, stop, mode_flags) : stop;
}

// Whether a drawing statement must refresh the screen now, because no other drawing statement follows.
bool refresh_needed(op_link operation);

// Whether an ON ERROR list takes the current error (`iserrno`, else `errno`); a missing list takes all.
bool in_errno_list(op_link list);

// Expressions as operands of statements. They empty the value stack, so call them only when no expression is
// half done.
//
// A numeric operand is a literal or a chain (lib/table/table_format.h). get_nexpr: a result below 0 when
// `maximum` is 0 or more, or above a `maximum` that is above 0, counts as 0; -1 takes any.
int get_nexpr(std::uint32_t operand, int maximum);
double get_dexpr(std::uint32_t operand);
int row_col_int(std::uint32_t operand);    // at least 1
double row_col_fp(std::uint32_t operand);  // at least 1.0, not rounded
// A condition chain: 0.0 is false. A missing one is true.
bool condition_holds(op_link chain);
// The text that a chain leaves, without its trailing blanks or with them; valid until the value stack's
// fields change. A number gives an empty text.
std::string_view chain_text(op_link chain);
std::string_view chain_whole_text(op_link chain);
std::string chain_file_name(op_link chain);  // for `swap_environ`
