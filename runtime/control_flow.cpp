/*
 * Carries out SWITCH and the IF-THEN-ELSE of expressions by running chains with proc and reading
 * what they leave on the value stack. switch_case needs an empty stack and gives back a link for
 * the caller to go on with, while choose_value may run in the middle of an expression and leaves
 * its result on top.
 */
#include "runtime/control_flow.h"

#include "dbaccess/drivers/drivers.h"
#include "lib/program_hooks.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"

// --- SWITCH ---

static bool same_text(const std::uint8_t* literal, field_desc length, bool collating) {
    const std::string_view selector = stack_text(0), value = text_view(literal, length);
    if (!collating || io_num_sort_order == 0) return cmpalpha(selector, value) == 0;
    return hooks.io_sort_cmp_str(selector, value) == 0;
}

static bool case_matches(op_link value, bool collating) {
    const std::uint8_t* const literal = table_at(table_get(value, case_value_rec::literal));
    const field_desc desc = table_get(value, case_value_rec::desc);
    // A number compared with a text ends in operror instead of counting as no match.
    if (is_numeric(desc) != is_numeric(st_desc[0])) operror();
    if (!is_numeric(desc)) return same_text(literal, desc, collating);
    double number;
    i_get_val(literal, desc, number);
    return cmp(stack[0].number, number) == 0;
}

op_link switch_case(const std::uint8_t* op) {
    proc(get(op, op_switch_operands::value));
    if (sp != 0) miscerror("Internal error in SWITCH procedure");
    // case_matches goes on reading slot 0, so nothing may be pushed until the search is over. The
    // early return then has no stack to tidy.
    sp = -1;  // the selector itself stays where it is
    const bool collating = (get(op, op_switch_operands::mode) & cmp_collating) != 0;
    const op_link first = get(op, op_switch_operands::first_case);
    for (const auto branch : table_list(prg->table, first, op_case_operands::next_case)) {
        const op_link values = table_get(branch, op_case_operands::values);
        for (const auto value : table_list(prg->table, values, case_value_rec::next))
            if (case_matches(value, collating)) return branch;
    }
    return get(op, op_switch_operands::no_case_target);
}

void choose_value(const std::uint8_t* op) {
    const int below = sp;
    proc(get(op, op_choose_operands::condition));
    if (sp < 0) operror();
    const bool truth = stack[sp].number != 0;
    // Drops the condition but keeps the outer values. With two of them sp is 1, rises to 2 for the
    // condition and returns to 1, so the chosen value lands in slot 2.
    sp = below;
    proc(truth ? get(op, op_choose_operands::when_true) : get(op, op_choose_operands::when_false));
}
