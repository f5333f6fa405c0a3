// Finds, loads and stores the operands of steps. What conversions mean stands in lib/values/stored_values.h;
// the forms that aren't binary and the rare values go there.
#pragma once

#include <cmath>

#include "lib/bytes.h"
#include "lib/values/number_tables.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/formulas.h"

// Calculates the subscript, and reports one that is out of bounds.
std::uint8_t* subscripted(const operand& array, std::uint8_t* first);

// As `field_addr`: leaves the element in `curr_sub`.
[[gnu::always_inline]] inline std::uint8_t* address_of(const operand& place) {
    std::uint8_t* address = place.address;
    if (!place.fixed) {
        if (!address) [[likely]] {
            if (place.local_end > scr->locals.size()) [[unlikely]]
                throw bad_table_link(place.field);
            address = scr->locals.data() + place.local_start;
        }
        if (place.subscript) [[unlikely]]
            return subscripted(place, address);
    }
    curr_sub = 0;
    return address;
}

[[gnu::noinline]] inline double converted_number(const std::uint8_t* field, field_desc desc) {
    double value = 0;
    get_val(field, desc, value);
    return value;
}

// Reads no more bytes than the field has: a processor waits long for a load that is wider than the store
// before it.
[[gnu::always_inline]] inline double load_number(const operand& from) {
    constexpr std::int64_t most_exact = std::int64_t{1} << 53, high_unit = std::int64_t{1} << 32;
    if (from.form == number_form::constant) return from.constant;
    const std::uint8_t* const field = from.fixed ? from.address : address_of(from);
    std::int64_t whole;
    if (from.form == number_form::binary_4) [[likely]] {
        whole = get_be32(field);
    } else if (from.form == number_form::packed) {
        return from.packed->load(field);
    } else if (from.form < number_form::binary_4) {
        whole = get_be16(field);
    } else if (from.form < number_form::binary_8) {
        whole = get_be16(field) * high_unit + get_be32(field + 2);
    } else {
        if (from.form == number_form::other) return converted_number(field, from.desc);
        whole = static_cast<std::int64_t>(get_be64(field));
        if (whole < -most_exact || whole > most_exact) return converted_number(field, from.desc);
    }
    const auto value = static_cast<double>((whole ^ from.sign_bit) - from.sign_bit);
    return from.desc & fd_decimals ? value / from.scale : value;
}

[[gnu::always_inline]] inline void store_number(double value, const operand& to, std::uint8_t* field) {
    if (to.form == number_form::packed) return to.packed->store(value, field);
    constexpr double too_large = 9e18;
    const double scaled = std::fabs(value * to.scale);
    if (to.form == number_form::other || !(scaled < too_large)) [[unlikely]] {
        if (!is_numeric(to.desc)) operror();
        return store_val(value, to.desc, field);
    }
    auto stored = static_cast<std::int64_t>(scaled);
    // A branch of its own, so that the next turn of a loop need not wait for a counter to be rounded.
    if (const auto whole = static_cast<double>(stored); whole < scaled) stored += rounds_up(scaled, whole);
    if (value < 0 && (to.desc & fd_signed)) stored = -stored;
    switch (to.form) {
        case number_form::binary_2: return put_be16(field, static_cast<std::uint16_t>(stored));
        case number_form::binary_4: return put_be32(field, static_cast<std::uint32_t>(stored));
        case number_form::binary_6:
            put_be16(field, static_cast<std::uint16_t>(stored >> 32));
            return put_be32(field + 2, static_cast<std::uint32_t>(stored));
        default: put_be64(field, static_cast<std::uint64_t>(stored));
    }
}
