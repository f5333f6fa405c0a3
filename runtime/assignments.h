// SET, and the step of a FOR loop.
#pragma once

#include <cstring>

#include "runtime/expressions.h"
#include "runtime/formula_steps.h"

// A set or set_array operation, translated.
struct assignment {
    operand target;
    formula value;
    bool copies = false;  // the value is a field of the target's form, and moved as it is
    bool joined = false;  // other records may hold the target, too
    op_link object = 0;   // that the program named before the target
    double capacity = 0;  // of a numeric target: the least number, scaled by its decimals, that is too large
};
assignment translate_assignment(const std::uint8_t* op);
assignment assignment_of(op_link value, operand target);

inline void join_element(const assignment& set, std::int16_t element) {
    curr_sub = element;
    if (set.joined) [[unlikely]]
        join_field(set.target.field, set.object);
}

[[gnu::always_inline]] inline void assign_at(std::uint8_t* to, const assignment& set) {
    if (set.copies) {
        std::memmove(to, address_of(set.value.steps.front().with), set.target.size);
    } else if (set.value.ends_in_hand) {
        const double number = run_steps(set.value);
        if (sp >= 0) operror();
        store_number(number, set.target, to);
    } else {
        calculate(set.value);
        store(to, set.target.desc, set.target.type);
    }
}

// In line, for the dispatch loop.
[[gnu::always_inline]] inline void assign(const assignment& set) {
    std::uint8_t* const to = address_of(set.target);
    const std::int16_t element = curr_sub;
    assign_at(to, set);
    join_element(set, element);
}

// To every element of an array.
void assign_all(const assignment& set);

// The step of a FOR loop. False when the field can't hold the next value: the loop then ends and the field
// keeps its last one, instead of counting on from a value that was cut.
bool assign_if_held(const assignment& set);
