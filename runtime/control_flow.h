// What the dispatch loop calls for conditions and choices.
#pragma once

#include "runtime/program/table_access.h"

// The operation after which a chain of AND and OR goes on once `truth` is known.
inline const std::uint8_t* skip_cond_chain(const std::uint8_t* op, bool truth) {
    for (;;) {
        const op_link consumer = link_in(op, op_condition::consumer);
        const bool taken_by_or = (get(op, op_condition::flags) & op_condition::taken_by_or) != 0;
        if (consumer == 0 || truth != taken_by_or) return op;
        op = table_at(consumer);
    }
}
// SWITCH: the CASE that matches, else where the walk goes on without one.
op_link switch_case(const std::uint8_t* op);
// IF-THEN-ELSE in an expression: leaves the value of one of its two chains.
void choose_value(const std::uint8_t* op);
// Whether a numeric field can store the value: its sign, and no digits cut in front.
bool can_hold(field_desc desc, double value);
