// Pushes and stores fields. Binary fields of up to eight digits, which nearly all numbers are, are converted
// in line; the other forms go through lib/stored_values.h, which says what conversions mean.
#pragma once

#include <cmath>

#include "lib/number_tables.h"
#include "lib/value_stack.h"

constexpr bool is_short_binary(field_desc desc) {
    return (desc & fd_binary) && integer_digits(desc) + decimals(desc) <= 8;
}
constexpr bool has_two_bytes(field_desc desc) {
    return integer_digits(desc) + decimals(desc) <= 4;
}

inline double load_short_binary(const std::uint8_t* field, field_desc desc) {
    double value;
    if (has_two_bytes(desc)) {
        const std::uint16_t stored = get_be16(field);
        value = desc & fd_signed ? static_cast<std::int16_t>(stored) : stored;
    } else {
        const std::uint32_t stored = get_be32(field);
        value = desc & fd_signed ? static_cast<std::int32_t>(stored) : stored;
    }
    const int places = decimals(desc);
    return places == 0 ? value : value / powers_of_ten[places];
}

inline void push_stored(const std::uint8_t* field, field_desc desc, char type) {
    if (!is_short_binary(desc)) return pushfld(field, desc, type);
    push_number(load_short_binary(field, desc), type);
}

inline void store_short_binary(double value, field_desc desc, std::uint8_t* field) {
    constexpr double safe = 2147483000;
    const int places = decimals(desc);
    const double scaled = std::fabs(places == 0 ? value : value * powers_of_ten[places]);
    if (!(scaled < safe)) return store_val(value, desc, field);
    auto stored = static_cast<std::int32_t>(scaled);
    stored += scaled - stored >= 0.49999998;
    if (value < 0 && (desc & fd_signed)) stored = -stored;
    if (has_two_bytes(desc))
        put_be16(field, static_cast<std::uint16_t>(stored));
    else
        put_be32(field, static_cast<std::uint32_t>(stored));
}

inline void store_value(std::uint8_t* field, field_desc desc, char type) {
    if (!is_short_binary(desc) || sp != 0 || !is_numeric(st_desc[0])) return store(field, desc, type);
    sp = -1;
    store_short_binary(stack[0].number, desc, field);
}
