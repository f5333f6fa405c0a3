// Runs the steps that expressions are translated into (formulas.h). They are most of what a program does, so
// SET, IF and loops have them in line; all others call `calculate`.
#pragma once

#include "runtime/dispatch.h"
#include "runtime/field_values.h"

// The value stack's own operations know the rules for the rare cases.
double on_stack(void (&operation)(), double left, double right);
// An operation that gains nothing by being translated.
void carry_out(const std::uint8_t* op);

inline double pop_number() {
    if (sp < 0) operror();
    return stack[sp--].number;
}

inline double quotient(double left, double right) {
    return std::fabs(right) > least_error ? left / right : on_stack(divide, left, right);
}

inline double rest_of(double left, double right) {
    constexpr double limit = 2e9;
    if (left >= 0 && left < limit && right >= 1 && right < limit) {
        const auto dividend = static_cast<std::int32_t>(left), divisor = static_cast<std::int32_t>(right);
        if (dividend == left && divisor == right) return dividend % divisor;
    }
    return on_stack(rem, left, right);
}

inline std::string_view load_text(const operand& from) {
    return text_view(address_of(from), from.desc);
}

inline void push_text(const operand& from) {
    push_text(address_of(from), from.desc, from.type);
}

inline bool holds(double left, const formula_step& comparison) {
    return counts_as_true(cmp(left, load_number(comparison.with)), comparison.flags);
}

inline bool holds(std::string_view left, const formula_step& comparison) {
    return counts_as_true(cmp(left, load_text(comparison.with), comparison.flags), comparison.flags);
}

// As `compare`, for two values that aren't on the stack. Returns how many steps the comparison leaves out.
inline std::uint32_t leave_truth(bool truth, const formula_step& comparison) {
    if (!(comparison.flags & cmp_keep_stack)) sp = -1;
    push_number(truth);
    return truth ? comparison.if_true : comparison.if_false;
}

[[gnu::always_inline]] inline double run_steps(const formula& expression) {
    double hand = 0;
    const formula_step* at = expression.steps.data();
    const formula_step* const end = at + expression.steps.size();
    if (at != end && at->what == action::load) [[likely]]
        hand = load_number(at++->with);  // as most begin
    for (; at != end; ++at) {
        const operand& with = at->with;
        switch (at->what) {
            case action::put_down:  // mostly to make room for a load
                push_number(hand, with.type);
                if (at + 1 != end && at[1].what == action::load) hand = load_number((++at)->with);
                break;
            case action::load: hand = load_number(with); break;
            case action::add: hand = sum_of(hand, load_number(with)); break;
            case action::subtract: hand = difference_of(hand, load_number(with)); break;
            case action::multiply: hand *= load_number(with); break;
            case action::divide: hand = quotient(hand, load_number(with)); break;
            case action::remainder: hand = rest_of(hand, load_number(with)); break;
            case action::compare: at += leave_truth(holds(hand, *at), *at); break;

            case action::add_to_stacked: hand = sum_of(pop_number(), hand); break;
            case action::subtract_from_stacked: hand = difference_of(pop_number(), hand); break;
            case action::multiply_stacked: hand = pop_number() * hand; break;
            case action::divide_stacked: hand = quotient(pop_number(), hand); break;
            case action::remainder_of_stacked: hand = rest_of(pop_number(), hand); break;
            case action::pick_up: hand = pop_number(); break;

            case action::push_text: push_text(with); break;
            case action::push_looked_up: pushlit(lu_addr, lu_desc); break;
            case action::compare_texts:
                ++at;
                at += leave_truth(holds(load_text(with), *at), *at);
                break;
            case action::compare_stacked: at += compare(at->flags) ? at->if_true : at->if_false; break;
            case action::jump: at += at->if_true; break;
            case action::operation: carry_out(head + at->source); break;
            case action::walk: proc(at->source); break;
            default: __builtin_unreachable();
        }
    }
    return hand;
}
