// Runs the steps that expressions are translated into (formulas.h). They are most of what a program does, so
// they have a loop of their own.
#include "runtime/expressions.h"

#include "lib/values/dates.h"
#include "runtime/control_flow.h"
#include "runtime/dispatch.h"
#include "runtime/field_values.h"
#include "runtime/functions/functions.h"
#include "runtime/link_map.h"
#include "runtime/program/text_items.h"
#include "runtime/select/select.h"

// --- numbers ---

static inline double pop_number() {
    if (sp < 0) operror();
    return stack[sp--].number;
}

// The value stack's own operations know the rules for the rare cases.
[[gnu::noinline]] static double on_stack(void (&operation)(), double left, double right) {
    push_number(left);
    push_number(right);
    operation();
    return pop_number();
}

static inline double quotient(double left, double right) {
    return right != 0 ? left / right : on_stack(divide, left, right);
}

static inline double rest_of(double left, double right) {
    constexpr double limit = 2e9;
    if (left >= 0 && left < limit && right >= 1 && right < limit) {
        const auto dividend = static_cast<std::int32_t>(left), divisor = static_cast<std::int32_t>(right);
        if (dividend == left && divisor == right) return dividend % divisor;
    }
    return on_stack(rem, left, right);
}

// As `compare`, for two numbers that aren't on the stack.
static inline bool compare_numbers(double left, double right, int flags) {
    const int order = cmp(left, right);
    const bool truth = flags & (order < 0 ? cmp_less : order > 0 ? cmp_greater : cmp_equal);
    if (!(flags & cmp_keep_stack)) sp = -1;
    push_number(truth);
    return truth;
}

std::uint8_t* subscripted(const operand& array, std::uint8_t* first) {
    const formula& subscript = *array.subscript;
    const bool one_number = subscript.steps.size() == 1 && subscript.ends_in_hand;
    const double number = one_number ? load_number(subscript.steps.front().with) : number_from(subscript);
    if (number >= 1 && number <= array.count && static_cast<int>(number) == number) [[likely]] {
        const int element = static_cast<int>(number) - 1;
        curr_sub = static_cast<std::int16_t>(element);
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
    pushfld(from + get(op, part::offset), get(op, part::desc), type_letter(field));
}

[[gnu::noinline]] static void carry_out(const std::uint8_t* op) {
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
    double hand = 0;
    const formula_step* at = expression.steps.data();
    const formula_step* const end = at + expression.steps.size();
    if (at != end && at->what == action::load) hand = load_number(at++->with);  // as most begin
    for (; at != end; ++at) {
        const operand& with = at->with;
        switch (at->what) {
            case action::load: hand = load_number(with); break;
            case action::add: hand += load_number(with); break;
            case action::subtract: hand -= load_number(with); break;
            case action::multiply: hand *= load_number(with); break;
            case action::divide: hand = quotient(hand, load_number(with)); break;
            case action::remainder: hand = rest_of(hand, load_number(with)); break;
            case action::compare:
                at += compare_numbers(hand, load_number(with), at->flags) ? at->if_true : at->if_false;
                break;

            case action::add_to_stacked: hand = pop_number() + hand; break;
            case action::subtract_from_stacked: hand = pop_number() - hand; break;
            case action::multiply_stacked: hand = pop_number() * hand; break;
            case action::divide_stacked: hand = quotient(pop_number(), hand); break;
            case action::remainder_of_stacked: hand = rest_of(pop_number(), hand); break;
            case action::put_down: push_number(hand, with.type); break;
            case action::pick_up: hand = pop_number(); break;

            case action::push_text: push_text(address_of(with), with.desc, with.type); break;
            case action::push_looked_up: pushlit(lu_addr, lu_desc); break;
            case action::compare_stacked: at += compare(at->flags) ? at->if_true : at->if_false; break;
            case action::jump: at += at->if_true; break;
            case action::operation: carry_out(head + at->source); break;
            case action::walk: proc(at->source); break;
            default: __builtin_unreachable();
        }
    }
    return hand;
}

struct formula_cache : link_map<formula> {};

static const std::uint8_t* run_leading(const formula& expression) {
    calculate(expression);
    return expression.rest ? table_at(expression.rest) : nullptr;
}

const std::uint8_t* evaluate(const std::uint8_t* op) {
    const auto chain = static_cast<op_link>(op - head);
    if (lu_fld != 0) [[unlikely]]
        return run_leading(translate_leading(chain, field_values::with_entered));
    if (!prg->formulas) [[unlikely]]
        prg->formulas = std::make_shared<formula_cache>();
    return run_leading(
        prg->formulas->at(chain, [](op_link link) { return translate_leading(link, field_values::stored); }));
}
