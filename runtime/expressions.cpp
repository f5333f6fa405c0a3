// Expressions are most of what a program does, so they have a loop of their own: it keeps nothing across
// calls, and numbers in the common forms are handled in line.
#include "runtime/expressions.h"

#include "runtime/control_flow.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/field_values.h"
#include "runtime/functions/functions.h"
#include "runtime/statements.h"
#include "runtime/table_access.h"
#include "runtime/text_items.h"

static constexpr be24_at part_field{9}, part_subscript{12}, part_object{15};
static constexpr be16_at part_offset{4}, part_desc{7};

std::uint8_t* addressed(const std::uint8_t* field, op_link link, op_link subscript, op_link object) {
    const bool plain = (subscript | object) == 0 &&
                       static_cast<std::int16_t>(get(field, field_rec::f_dictno)) != field_rec::local_field;
    if (!plain) return field_addr(nullptr, link, subscript, object);
    curr_sub = 0;
    return dhead + link_in(field, field_rec::f_addr);
}

// --- numbers ---

// As `compare`, for a number that needn't be on the stack.
static bool compare_numbers(std::uint16_t flags, double right) {
    const int order = cmp(stack[sp].number, right);
    const int outcome = order < 0 ? cmp_less : order > 0 ? cmp_greater : cmp_equal;
    const bool truth = (flags & outcome) != 0;
    if ((flags & cmp_decides) && truth == !(flags & cmp_false_decides)) return truth;
    if (!(flags & cmp_keep_stack)) sp = 0;
    replace_operands(sp, truth);
    return truth;
}

// As `rem`, for whole numbers; false when they aren't.
static bool whole_remainder(double& left, double right) {
    constexpr double limit = 2e9;
    if (!(std::fabs(left) < limit) || !(std::fabs(right) < limit)) return false;
    const auto dividend = static_cast<std::int32_t>(left), divisor = static_cast<std::int32_t>(right);
    if (dividend != left || divisor != right || divisor == 0) return false;
    left = dividend % divisor;
    return true;
}

// A number is mostly the right operand of the very next operation, which then takes it without the stack.
// Returns where the walk goes on.
[[gnu::always_inline]] static inline const std::uint8_t* take_number(double value, char type,
                                                                     const std::uint8_t* next) {
    if (!next || sp < 0) {
        push_number(value, type);
        return next;
    }
    double& left = stack[sp].number;
    switch (get(next, op_record::code)) {
        case op_add: left += value; break;
        case op_subtract: left -= value; break;
        case op_multiply: left *= value; break;
        case op_divide:
            if (value == 0) {
                push_number(value, type);
                return next;
            }
            left /= value;
            break;
        case op_remainder:
            if (!whole_remainder(left, value)) {
                push_number(value, type);
                return next;
            }
            break;
        case op_compare:
            if (!is_numeric(st_desc[sp]) || (get(next, op_condition::flags) & cmp_is_like)) {
                push_number(value, type);
                return next;
            }
            next = skip_cond_chain(next, compare_numbers(get(next, op_condition::flags), value));
            return next_of(next, op_kinds[op_compare].length);
        default: push_number(value, type); return next;
    }
    replace_operands(sp, left);
    return next_of(next, op_kinds[op_add].length);
}

// --- operands ---

// A field whose place follows from its record alone: neither subscripted nor local nor reached through an
// object.
static bool is_plain(const std::uint8_t* op, const std::uint8_t* field) {
    return !has_link(op, op_push_field_operands::subscript) &&
           !has_link(op, op_push_field_operands::object) &&
           static_cast<std::int16_t>(get(field, field_rec::f_dictno)) != field_rec::local_field;
}

static const std::uint8_t* field_address(const std::uint8_t* op, const std::uint8_t* field, op_link link) {
    if (!is_plain(op, field))
        return field_addr(nullptr, link, link_in(op, op_push_field_operands::subscript),
                          link_in(op, op_push_field_operands::object));
    curr_sub = 0;
    return dhead + link_in(field, field_rec::f_addr);
}

static const std::uint8_t* take_field(const std::uint8_t* op) {
    const op_link link = link_in(op, op_push_field_operands::field);
    const std::uint8_t* const next = next_of(op, op_kinds[op_push_field].length);
    if (lu_fld != 0 && lu_fld == link && lu_ob == link_in(op, op_push_field_operands::object)) {
        pushlit(lu_addr, lu_desc);
        return next;
    }
    const std::uint8_t* const field = table_at(link);
    const std::uint8_t* const from = field_address(op, field, link);
    const field_desc desc = get(field, field_rec::f_desc);
    const auto type = static_cast<char>(get(field, field_rec::f_type));
    if (const int width = short_binary_width(desc))
        return take_number(load_short_binary(from, desc, width), type, next);
    pushfld(from, desc, type);
    return next;
}

static const std::uint8_t* take_literal(const std::uint8_t* op) {
    const field_desc desc = get(op, op_literal_operands::desc);
    const std::uint8_t* const next = next_of(op, op_kinds[op_push_literal].length);
    const std::uint8_t* const literal = table_at(link_in(op, op_literal_operands::literal));
    if (const int width = short_binary_width(desc))
        return take_number(load_short_binary(literal, desc, width), 'N', next);
    pushfld(literal, desc, is_numeric(desc) ? 'N' : 'A');
    return next;
}

void push_literal(const std::uint8_t* op) {
    const field_desc desc = get(op, op_literal_operands::desc);
    push_stored(table_at(link_in(op, op_literal_operands::literal)), desc, is_numeric(desc) ? 'N' : 'A');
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
    const op_link field = get(op, part_field);
    const std::uint8_t* const from =
        field_addr(nullptr, field, get(op, part_subscript), get(op, part_object));
    pushfld(from + get(op, part_offset), get(op, part_desc), type_letter(field));
}

const std::uint8_t* evaluate(const std::uint8_t* op) {
    while (op) {
        switch (get(op, op_record::code)) {
            case op_push_field: op = take_field(op); break;
            case op_push_literal: op = take_literal(op); break;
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
            case op_unused_85:
                push_field_part(op);
                op = next_of(op, op_kinds[op_unused_85].length);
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
