// Translates assignments, and carries out those that aren't in line.
#include "runtime/assignments.h"
#include "runtime/program/table_access.h"

#include <algorithm>
#include <cmath>

// Whether a chain is nothing but a field of the target's form.
static bool is_field_like(op_link chain, const operand& target) {
    if (!only_operation(chain, op_push_field)) return false;
    const op_link source = table_get(chain, op_push_field_operands::field);
    return descriptor(source) == target.desc && type_letter(source) == target.type;
}

static double capacity_of(const operand& field) {
    const double share = field.desc & fd_signed ? 0.5 : 1;
    switch (field.form) {
        case number_form::binary_2: return share * 0x1p16;
        case number_form::binary_4: return share * 0x1p32;
        case number_form::binary_6: return share * 0x1p48;
        case number_form::binary_8: return share * 0x1p64;
        default:
            const std::size_t digits = integer_digits(field.desc) + decimals(field.desc);
            return powers_of_ten[std::min(digits, powers_of_ten.size() - 1)];
    }
}

assignment assignment_of(op_link value, operand target) {
    assignment set;
    set.value = translate_chain(value);
    set.copies = is_field_like(value, target);
    if (is_numeric(target.desc)) set.capacity = capacity_of(target);
    set.target = std::move(target);
    return set;
}

static bool has_copies(op_link field, op_link object) {
    std::vector<std::uint8_t*> places;
    field_places(field, object, places);
    return places.size() > 1;
}

assignment translate_assignment(const std::uint8_t* op) {
    const op_link field = get(op, op_set_operands::field), object = get(op, op_set_operands::object);
    const op_link subscript = get(op, op_record::code) == op_set ? get(op, op_set_operands::subscript) : 0;
    assignment set = assignment_of(get(op, op_set_operands::value), translate_field(field, subscript, object));
    set.object = object;
    set.joined = has_copies(field, object);
    return set;
}

void assign_all(const assignment& set) {
    const operand& array = set.target;
    calculate_onto_stack(set.value);
    std::uint8_t* const first = address_of(array);
    store(first, array.desc, array.type);  // once: the value may be a part of the array
    for (int element = 0; element < array.count; ++element) {
        std::memmove(first + std::ptrdiff_t{element} * array.size, first, array.size);
        join_element(set, static_cast<std::int16_t>(element));
    }
    curr_sub = 0;
}

// Whether a field can store the value: its sign, and no digits cut in front.
static bool can_hold(const assignment& set, double value) {
    const operand& field = set.target;
    if (field.desc & fd_float) return true;
    if (value < -2e-8 && !(field.desc & fd_signed)) return false;
    return std::fabs(value) * field.scale + 0.50000002 < set.capacity;
}

bool assign_if_held(const assignment& set) {
    std::uint8_t* const to = address_of(set.target);
    const std::int16_t element = curr_sub;
    const double number = set.value.ends_in_hand ? run_steps(set.value) : number_from(set.value);
    if (sp >= 0) operror();
    if (!can_hold(set, number)) return false;
    store_number(number, set.target, to);
    join_element(set, element);
    return true;
}
