// What the body of a loop, or a group of it, asks the loop to do next.
#pragma once

#include "runtime/dispatch.h"
#include "runtime/select/row_keeper.h"

enum class loop_step {
    go_on,
    next_record,  // CONTINUE
    end,          // BREAK
    back_out,     // the user has backed out
    leave,        // any other operation that stops the walk: the loop's caller acts on it
};

inline loop_step step_after(walk_stop result) {
    if (result == walk_ended) return loop_step::go_on;
    if (result == backed_out) return loop_step::back_out;
    switch (result.code()) {
        case op_continue: return loop_step::next_record;
        case op_break: return loop_step::end;
        default: return loop_step::leave;
    }
}

// Begins with the loop's row in its fields.
inline walk_stop run_section(row_keeper& keeper, op_link statements) {
    keeper.put_back();
    return proc_group(scr->routine, statements, 0);
}

// The loop hands the result up: the loops around it end, too.
inline bool stops_loops(loop_step step) {
    return step == loop_step::back_out || step == loop_step::leave;
}
