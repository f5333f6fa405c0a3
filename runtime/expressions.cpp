// Evaluates expressions: what their steps (formula_steps.h) need out of line, and the formulas of chains.
#include "runtime/expressions.h"

#include "lib/values/dates.h"
#include "runtime/control_flow.h"
#include "runtime/dispatch.h"
#include "runtime/formula_steps.h"
#include "runtime/functions/functions.h"
#include "runtime/link_map.h"
#include "runtime/program/text_items.h"
#include "runtime/select/select.h"

// --- numbers ---

double on_stack(void (&operation)(), double left, double right) {
    // The left operand goes below the right one. The operation must replace both with one number,
    // which is popped again, so the stack ends as deep as it began.
    push_number(left);
    push_number(right);
    operation();
    return pop_number();
}

std::uint8_t* subscripted(const operand& array, std::uint8_t* first) {
    const formula& subscript = *array.subscript;
    // A subscript that is a single operand, the usual literal or field, is loaded directly without
    // running its steps.
    const bool one_number = subscript.steps.size() == 1 && subscript.ends_in_hand;
    const double number = one_number ? load_number(subscript.steps.front().with) : number_from(subscript);
    // The range is tested before the cast, as converting a double that doesn't fit an int is
    // undefined. Subscripts such as 0, 2.5 or count + 1 fail here and are left to element_addr.
    if (number >= 1 && number <= array.count && static_cast<int>(number) == number) [[likely]] {
        const int element = static_cast<int>(number) - 1;
        curr_sub = static_cast<std::int16_t>(element);
        // Subscript 3 with a size of 4 gives element 2, so curr_sub is 2 and the address lies 8
        // bytes behind `first`.
        return first + std::ptrdiff_t{element} * array.size;
    }
    return element_addr(first, array.field, double2long(number));
}

// --- operations that are carried out from the table ---

static void push_text_item(const std::uint8_t* op) {
    std::uint16_t length = get(op, op_text_operands::desc);
    const std::uint8_t* const text = ti_p(get(op, op_text_operands::number), length);
    push_text(text, length);
}

// Bytes of a field's storage under another descriptor.
static void push_field_part(const std::uint8_t* op) {
    using part = op_field_part_operands;
    const op_link field = get(op, part::field);
    const std::uint8_t* const from =
        field_addr(nullptr, field, get(op, part::subscript), get(op, part::object));
    // The part brings its own descriptor, but the type letter is still that of the whole field.
    pushfld(from + get(op, part::offset), get(op, part::desc), type_letter(field));
}

void carry_out(const std::uint8_t* op) {
    switch (get(op, op_record::code)) {
        case op_negate: return neg();
        case op_push_text: return push_text_item(op);
        case op_push_field_part: return push_field_part(op);
        case op_choose: return choose_value(op);
        case op_function:
            pushfunction(get(op, op_function_operands::function), get(op, op_function_operands::arguments));
            break;
        case op_push_aggregate: push_aggr(get(op, op_aggregate_operands::aggregate)); break;
        case op_push_column:
            push_sel_field(get(op, op_column_operands::item), get(op, op_column_operands::subscript));
            break;
        default: operror();
    }
}

// --- formulas ---

double calculate(const formula& expression) {
    return run_steps(expression);
}

struct formula_cache : link_map<formula> {};

// Gives the operation where the walk goes on behind the formula, or null when the formula reaches
// the end of its chain.
static const std::uint8_t* run_leading(const formula& expression) {
    calculate(expression);
    return expression.rest ? table_at(expression.rest) : nullptr;
}

const std::uint8_t* evaluate(const std::uint8_t* op) {
    const auto chain = static_cast<op_link>(op - head);
    // While lu_fld is set, the formula is translated anew with entered values and isn't kept. In
    // the cache it would later be run where stored values are wanted.
    if (lu_fld != 0) [[unlikely]]
        return run_leading(translate_leading(chain, field_values::with_entered));
    // The cache belongs to the program because its keys are offsets into that program's table.
    if (!prg->formulas) [[unlikely]]
        prg->formulas = std::make_shared<formula_cache>();
    return run_leading(
        prg->formulas->at(chain, [](op_link link) { return translate_leading(link, field_values::stored); }));
}

// Translated on each call: the cache knows a chain by its first link alone and couldn't tell apart
// two parts that start alike but end differently.
void evaluate_part(op_link first, op_link end) {
    calculate(translate_part(first, end));
}

bool holds_with(op_link condition, std::span<const chain_part> fulfilled) {
    if (fulfilled.empty()) return condition_holds(condition);
    // Emptied first, so that a negative sp afterwards proves that the condition left no value.
    sp = -1;
    calculate(translate_fulfilled(condition, fulfilled));
    if (sp < 0) operror();
    // Resetting sp only moves the index; the result in stack[0] can still be read.
    sp = -1;
    return stack[0].number != 0;
}
