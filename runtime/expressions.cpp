// Expressions are most of what a program does, so they have a loop of their own: it keeps nothing across
// calls, and numbers in the common forms are handled in line.
#include "runtime/expressions.h"

#include "runtime/control_flow.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/field_values.h"
#include "runtime/functions/functions.h"
#include "runtime/program/table_access.h"
#include "runtime/program/text_items.h"
#include "runtime/select/select.h"
#include "runtime/statements/statements.h"

// --- numbers ---

// Reads a number whose place follows from its record alone. Returns the operation behind it, and `op` itself
// for every other operand or operation.
[[gnu::always_inline]] static inline const std::uint8_t* take_number(const std::uint8_t* op, double& value) {
    if (pushes_plainly(op)) {
        const std::uint8_t* const field = table_at(link_in(op, op_push_field_operands::field));
        const field_desc desc = get(field, field_rec::f_desc);
        if (!(desc & fd_binary) || is_local(field) ||
            !load_binary(dhead + link_in(field, field_rec::f_addr), desc, value))
            return op;
        return next_of(op, op_kinds[op_push_field].length);
    }
    if (get(op, op_record::code) != op_push_literal) return op;
    const field_desc desc = get(op, op_literal_operands::desc);
    if (!(desc & fd_binary)) return op;
    constexpr int length = op_kinds[op_push_literal].length;
    const std::uint8_t* const literal = follow(link_in(op, op_literal_operands::literal), op + length);
    if (!load_binary(literal, desc, value)) return op;
    return next_of(op, length + binary_width(desc));
}

// As `rem`, for whole numbers that aren't negative; false for others.
static inline bool whole_remainder(double& left, double right) {
    constexpr double limit = 2e9;
    if (!(left >= 0 && left < limit && right >= 1 && right < limit)) return false;
    const auto dividend = static_cast<std::int32_t>(left), divisor = static_cast<std::int32_t>(right);
    if (dividend != left || divisor != right) return false;
    left = dividend % divisor;
    return true;
}

// What `compare` does with an outcome, for operands that aren't on the stack: a comparison that leaves the
// decision to the next one leaves it the left operand, too. Returns where the walk goes on.
static inline const std::uint8_t* conclude(const std::uint8_t* op, int flags, int outcome, double& left) {
    const bool truth = (flags & outcome) != 0;
    if (!(flags & cmp_decides) || truth != !(flags & cmp_false_decides)) {
        if (!(flags & cmp_keep_stack)) sp = -1;
        left = truth;
    }
    return next_of(skip_cond_chain(op, truth), op_kinds[op_compare].length);
}

// Joins two numbers as the operations of lib/values/value_stack.h do. Returns where the walk goes on, and
// `op` itself for what is left to them.
[[gnu::always_inline]] static inline const std::uint8_t* combine(const std::uint8_t* op, double& left,
                                                                 double right) {
    switch (get(op, op_record::code)) {
        case op_add: left += right; break;
        case op_subtract: left -= right; break;
        case op_multiply: left *= right; break;
        case op_divide:
            if (right == 0) return op;
            left /= right;
            break;
        case op_remainder:
            if (!whole_remainder(left, right)) return op;
            break;
        case op_compare: {
            const int flags = get(op, op_condition::flags), order = cmp(left, right);
            if (flags & cmp_is_like) return op;
            return conclude(op, flags, order < 0 ? cmp_less : order > 0 ? cmp_greater : cmp_equal, left);
        }
        default: return op;
    }
    return next_of(op, op_kinds[op_add].length);
}

// Takes the next operand and what joins it to the number in hand. Returns where the walk goes on, and `op`
// itself when it isn't as simple as that.
[[gnu::always_inline]] static inline const std::uint8_t* join_next(const std::uint8_t* op, double& value) {
    double right = 0;
    const std::uint8_t* const operation = take_number(op, right);
    if (operation == op || !operation) return op;
    const std::uint8_t* const next = combine(operation, value, right);
    return next == operation ? op : next;
}

// The same when the right side may be two operands that are joined first, as in a + b * c.
static const std::uint8_t* join_term(const std::uint8_t* op, double& value) {
    double right = 0, last = 0;
    const std::uint8_t* rest = take_number(op, right);
    if (rest == op || !rest) return op;
    if (const std::uint8_t* const operation = take_number(rest, last); operation != rest) {
        if (!operation || get(operation, op_record::code) == op_compare) return op;
        rest = combine(operation, right, last);
        if (rest == operation || !rest) return op;
    }
    const std::uint8_t* const next = combine(rest, value, right);
    return next == rest ? op : next;
}

[[gnu::noinline]] static calculation calculate_on(const std::uint8_t* op, double value) {
    while (op) {
        const std::uint8_t* const next = join_term(op, value);
        if (next == op) break;
        op = next;
    }
    return {op, value};
}

// Most expressions have one or two operands and end here, without a loop.
calculation calculate(const std::uint8_t* op) {
    double value = 0;
    if (lu_fld != 0) [[unlikely]]
        return {op, value};
    const std::uint8_t* const second = take_number(op, value);
    if (second == op || !second) return {second, value};
    const std::uint8_t* const third = join_next(second, value);
    return third ? calculate_on(third, value) : calculation{nullptr, value};
}

// A number that `calculate` took from `op` on. One that nothing was done with keeps its type letter.
static void push_calculated(const std::uint8_t* op, const calculation& result) {
    const bool is_field = get(op, op_record::code) == op_push_field &&
                          result.rest == next_of(op, op_kinds[op_push_field].length);
    push_number(result.value, is_field ? type_letter(link_in(op, op_push_field_operands::field)) : 'N');
}

// --- texts ---

// As `take_number`, for a text.
static inline const std::uint8_t* take_text(const std::uint8_t* op, std::string_view& text) {
    if (pushes_plainly(op)) {
        const std::uint8_t* const field = table_at(link_in(op, op_push_field_operands::field));
        const field_desc length = get(field, field_rec::f_desc);
        if (is_numeric(length) || is_local(field)) return op;
        text = text_view(dhead + link_in(field, field_rec::f_addr), length);
        return next_of(op, op_kinds[op_push_field].length);
    }
    const field_desc length = get(op, op_literal_operands::desc);
    if (get(op, op_record::code) != op_push_literal || is_numeric(length)) return op;
    text = text_view(table_at(link_in(op, op_literal_operands::literal)), length);
    return next_of(op, op_kinds[op_push_literal].length + length);
}

// Most conditions on texts compare two of them byte by byte. Returns where the walk goes on with the outcome,
// and `op` itself for all others.
static const std::uint8_t* compare_plain_texts(const std::uint8_t* op, double& truth) {
    constexpr int special = cmp_decides | cmp_is_like | cmp_collating | cmp_ignore_case;
    if (lu_fld != 0 || def_cmp_collate != 0) return op;
    std::string_view left, right;
    const std::uint8_t* const second = take_text(op, left);
    if (second == op || !second) return op;
    const std::uint8_t* const next = take_text(second, right);
    if (next == second || !next || get(next, op_record::code) != op_compare) return op;
    if (get(next, op_condition::flags) & special) return op;
    const int order = cmpalpha(left, right);
    return conclude(next, get(next, op_condition::flags),
                    order < 0   ? cmp_less
                    : order > 0 ? cmp_greater
                                : cmp_equal,
                    truth);
}

// --- whole chains ---

chain_result finish_chain(const std::uint8_t* op, calculation begun) {
    const std::uint8_t* rest = begun.rest;
    if (!rest && sp < 0) return {true, begun.value};
    if (rest != op) {
        push_calculated(op, begun);
    } else {
        double truth = 0;
        rest = compare_plain_texts(op, truth);
        if (!rest && sp < 0) return {true, truth};
        if (rest != op) push_number(truth);
    }
    if (rest) rest = evaluate(rest);
    if (rest) proc(static_cast<op_link>(rest - head));
    return {false, 0};
}

// --- operands ---

static void push_field(const std::uint8_t* op) {
    const op_link link = link_in(op, op_push_field_operands::field),
                  object = link_in(op, op_push_field_operands::object);
    if (lu_fld != 0 && lu_fld == link && lu_ob == object) return pushlit(lu_addr, lu_desc);
    const std::uint8_t* const field = table_at(link);
    pushfld(addressed(field, link, link_in(op, op_push_field_operands::subscript), object),
            get(field, field_rec::f_desc), static_cast<char>(get(field, field_rec::f_type)));
}

static void push_literal(const std::uint8_t* op) {
    const field_desc desc = get(op, op_literal_operands::desc);
    pushfld(table_at(link_in(op, op_literal_operands::literal)), desc, is_numeric(desc) ? 'N' : 'A');
}

// A field or a literal, and what follows as long as it calculates with numbers.
static const std::uint8_t* take_operand(const std::uint8_t* op) {
    const calculation result = calculate(op);
    if (result.rest != op) {
        push_calculated(op, result);
        return result.rest;
    }
    if (get(op, op_record::code) == op_push_field) {
        push_field(op);
        return next_of(op, op_kinds[op_push_field].length);
    }
    push_literal(op);
    return next_of(op, op_kinds[op_push_literal].length);
}

static void push_typed_literal(const std::uint8_t* op) {
    pushfld(table_at(link_in(op, op_literal_operands::literal)), get(op, op_literal_operands::desc),
            static_cast<char>(get(op, op_literal_operands::type)));
}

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

const std::uint8_t* evaluate(const std::uint8_t* op) {
    while (op) {
        switch (get(op, op_record::code)) {
            case op_push_field:
            case op_push_literal: op = take_operand(op); break;
            case op_push_field_ref:
            case op_push_mode:
            case op_push_object_ref:
                push_literal(op);
                op = next_of(op, op_kinds[op_push_field_ref].length);
                break;
            case op_compare:
                op = skip_cond_chain(op, compare(get(op, op_condition::flags)) != 0);
                op = next_of(op, op_kinds[op_compare].length);
                break;
            case op_and: op = next_of(skip_cond_chain(op, true), op_kinds[op_and].length); break;
            case op_or: op = next_of(skip_cond_chain(op, false), op_kinds[op_or].length); break;

            case op_multiply:
                mul();
                op = next_of(op, op_kinds[op_multiply].length);
                break;
            case op_divide:
                divide();
                op = next_of(op, op_kinds[op_divide].length);
                break;
            case op_add:
                add();
                op = next_of(op, op_kinds[op_add].length);
                break;
            case op_subtract:
                sub();
                op = next_of(op, op_kinds[op_subtract].length);
                break;
            case op_remainder:
                rem();
                op = next_of(op, op_kinds[op_remainder].length);
                break;
            case op_negate:
                neg();
                op = next_of(op, op_kinds[op_negate].length);
                break;

            case op_push_text:
                push_text_item(op);
                op = next_of(op, op_kinds[op_push_text].length);
                break;
            case op_push_typed:
                push_typed_literal(op);
                op = next_of(op, op_kinds[op_push_typed].length);
                break;
            case op_push_field_part:
                push_field_part(op);
                op = next_of(op, op_kinds[op_push_field_part].length);
                break;
            case op_argument:
                proc(link_in(op, op_argument_operands::chain));
                op = next_of(op, op_kinds[op_argument].length);
                break;
            case op_function:
                pushfunction(get(op, op_function_operands::function),
                             get(op, op_function_operands::arguments));
                op = next_of(op, op_kinds[op_function].length);
                break;
            case op_choose:
                choose_value(op);
                op = next_of(op, op_kinds[op_choose].length);
                break;
            case op_push_aggregate:
                push_aggr(get(op, op_aggregate_operands::aggregate));
                op = next_of(op, op_kinds[op_push_aggregate].length);
                break;
            case op_push_column:
                push_sel_field(get(op, op_column_operands::item), get(op, op_column_operands::subscript));
                op = next_of(op, op_kinds[op_push_column].length);
                break;
            default: return op;
        }
    }
    return nullptr;
}
