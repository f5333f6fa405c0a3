// How a walk along a chain of operations has ended, and how a step of a screen has.
#pragma once

#include "lib/table/operations.h"
#include "runtime/program/program_state.h"

// Where a walk has stopped: `walk_ended`, when the chain ran to its end; `backed_out`, when the user did;
// else at an operation (BREAK, CONTINUE, EXIT, ACCEPT, OPTION ...), on which its caller acts. True when it
// has stopped.
class walk_stop {
  public:
    constexpr walk_stop() = default;
    constexpr explicit walk_stop(op_link operation) : place(operation) {}  // 0: the chain's end

    constexpr bool at_operation() const { return place != 0 && place < first_special; }
    constexpr op_link operation() const { return at_operation() ? place : 0; }
    op_code code() const {  // of that operation, else op_none
        return at_operation() ? static_cast<op_code>(table_get(place, op_record::code)) : op_none;
    }
    constexpr explicit operator bool() const { return place != 0; }
    friend constexpr bool operator==(walk_stop, walk_stop) = default;

    static constexpr walk_stop user_left() { return walk_stop(first_special); }
    static constexpr walk_stop user_declined() { return walk_stop(first_special + 1); }

  private:
    static constexpr op_link first_special = 0xFFFF'FFFE;  // behind every table
    op_link place = 0;
};
inline constexpr walk_stop walk_ended, backed_out = walk_stop::user_left();
// Of CONFIRM alone: the user has said No in a mode that stays on the screen.
inline constexpr walk_stop declined = walk_stop::user_declined();

// How a step, a mode, or the showing of a row has ended.
enum class step_end {
    done,
    cancelled,  // by the user; or there was nothing to enter, or no row to go to
    by_break,
    by_continue,
    by_continue_entry,
    by_back_to_detail,
    by_exit,
};
// Of the operation that has ended it.
constexpr step_end end_by(op_code code) {
    switch (code) {
        case op_break: return step_end::by_break;
        case op_continue: return step_end::by_continue;
        case op_continue_entry: return step_end::by_continue_entry;
        case op_back_to_detail: return step_end::by_back_to_detail;
        case op_exit: return step_end::by_exit;
        default: return step_end::done;
    }
}
