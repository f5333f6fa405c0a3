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

static void push_field(const std::uint8_t* op) {
    const op_link link = link_in(op, op_push_field_operands::field);
    const op_link object = link_in(op, op_push_field_operands::object);
    if (lu_fld != 0 && lu_fld == link && lu_ob == object) return pushlit(lu_addr, lu_desc);
    const std::uint8_t* const field = table_at(link);
    const std::uint8_t* const from =
        addressed(field, link, link_in(op, op_push_field_operands::subscript), object);
    push_stored(from, get(field, field_rec::f_desc), static_cast<char>(get(field, field_rec::f_type)));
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

// As `compare`, with the numbers in line.
static bool compare_values(std::uint16_t flags) {
    constexpr double same_number = 2e-8;
    if (sp < 1 || (flags & cmp_is_like) || !is_numeric(st_desc[sp - 1])) return compare(flags) != 0;
    const int left = --sp;
    const double difference = stack[left].number - stack[left + 1].number;
    const int outcome = difference < -same_number  ? cmp_less
                        : difference > same_number ? cmp_greater
                                                   : cmp_equal;
    const bool truth = (flags & outcome) != 0;
    if ((flags & cmp_decides) && truth == !(flags & cmp_false_decides)) return truth;
    if (!(flags & cmp_keep_stack)) sp = 0;
    replace_operands(sp, truth);
    return truth;
}

// As `rem`, quicker for whole numbers.
static void remainder_of_values() {
    if (sp < 1) operror();
    const double a = stack[sp - 1].number, b = stack[sp].number;
    constexpr double limit = 2e9;
    if (!(std::fabs(a) < limit) || !(std::fabs(b) < limit)) return rem();
    const auto dividend = static_cast<std::int32_t>(a), divisor = static_cast<std::int32_t>(b);
    if (dividend != a || divisor != b || divisor == 0) return rem();
    replace_operands(--sp, dividend % divisor);
}

const std::uint8_t* evaluate(const std::uint8_t* op) {
    while (op) {
        switch (get(op, op_record::code)) {
            case op_push_field:
                push_field(op);
                op = next_of(op, op_kinds[op_push_field].length);
                break;
            case op_push_literal:
            case op_push_field_ref:
            case op_push_mode:
            case op_push_object_ref:
                push_literal(op);
                op = next_of(op, op_kinds[op_push_literal].length);
                break;
            case op_compare:
                op = skip_cond_chain(op, compare_values(get(op, op_condition::flags)));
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
                remainder_of_values();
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
