// Translates assignments, and carries out those that aren't in line.
#include "runtime/assignments.h"
#include "runtime/program/table_access.h"

#include <algorithm>
#include <cmath>

// Whether a chain is nothing but a field of the target's form.
static bool is_field_like(op_link chain, const operand& target) {
    if (!only_operation(chain, op_push_field)) return false;
    const op_link source = table_get(chain, op_push_field_operands::field);
    // With the same form and type the bytes can be moved as they are, without a detour over a
    // number or the stack.
    return descriptor(source) == target.desc && type_letter(source) == target.type;
}

// A number that is stored has the field's sign, and loses no digits in front.
static void note_limits(assignment& set) {
    const operand& field = set.target;
    const bool with_sign = field.desc & fd_signed;
    const double share = with_sign ? 0.5 : 1;
    double capacity = 0;
    switch (field.form) {
        case number_form::binary_2: capacity = share * 0x1p16; break;
        case number_form::binary_4: capacity = share * 0x1p32; break;
        case number_form::binary_6: capacity = share * 0x1p48; break;
        case number_form::binary_8: capacity = share * 0x1p64; break;
        default:
            const std::size_t digits = integer_digits(field.desc) + decimals(field.desc);
            // A field with more digits than the table has powers gets the last power as its
            // capacity.
            capacity = powers_of_ten[std::min(digits, powers_of_ten.size() - 1)];
    }
    const bool is_float = field.desc & fd_float;
    // Half a unit of the last digit is left for rounding. A signed binary_2 field with scale 1 has
    // a capacity of 32768, so 32767.4 fits and 32767.5 doesn't. Five digits with a scale of 100
    // end just below 999.995.
    set.too_high = is_float ? HUGE_VAL : (capacity - 0.50000002) / field.scale;
    // An unsigned field takes a result that a rounding error put just below 0, but not -1.
    set.lowest = is_float || with_sign ? -set.too_high : -2e-8;
}

assignment assignment_of(op_link value, operand target) {
    assignment set;
    // Needed for a copy as well, since assign_at finds the source field in the first step.
    set.value = translate_chain(value);
    // The cheapest way is tried first. What fits none of the three stays at other and is
    // calculated onto the stack.
    if (is_field_like(value, target))
        set.value_is = assignment::copy;
    else if (set.value.ends_in_hand)
        set.value_is = assignment::number;
    else if (set.value.steps.size() == 1 && set.value.steps.front().what == action::push_text)
        set.value_is = assignment::one_text;
    // The move belongs here: is_field_like above still reads target, and note_limits below reads
    // set.target.
    set.target = std::move(target);
    if (is_numeric(set.target.desc)) note_limits(set);
    return set;
}

static bool has_copies(op_link field, op_link object) {
    std::vector<std::uint8_t*> places;
    field_places(field, object, places);
    // One place is the target itself, so joining is needed from the second on.
    return places.size() > 1;
}

assignment translate_assignment(const std::uint8_t* op) {
    const op_link field = get(op, op_set_operands::field), object = get(op, op_set_operands::object);
    // The subscript operand is read for op_set alone; another operation goes on with 0, for none.
    const op_link subscript = get(op, op_record::code) == op_set ? get(op, op_set_operands::subscript) : 0;
    assignment set =
        assignment_of(get(op, op_set_operands::value), translate_field(field, subscript, object));
    set.object = object;
    set.joined = has_copies(field, object);
    return set;
}

void noted_assignments::add(const std::uint8_t* place) {
    places.insert(place);
}

void assign_all(const assignment& set) {
    const operand& array = set.target;
    calculate_onto_stack(set.value);
    std::uint8_t* const first = address_of(array);
    store(first, array.desc, array.type);  // once: the value may be a part of the array
    // Element 0 is moved onto itself, which memmove allows, so that it is joined and noted like
    // the others.
    for (int element = 0; element < array.count; ++element) {
        std::uint8_t* const to = first + std::ptrdiff_t{element} * array.size;
        std::memmove(to, first, array.size);
        join_element(set, static_cast<std::int16_t>(element));
        noted_assignments::note(to);
    }
    // join_element may have left the last element's number here.
    curr_sub = 0;
}
