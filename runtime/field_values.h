// Pushes and stores fields. Binary fields of up to eight digits, which nearly all numbers are, are converted
// in line; the other forms go through lib/stored_values.h, which says what conversions mean.
#pragma once

#include <array>
#include <cmath>

#include "lib/number_tables.h"
#include "lib/value_stack.h"

// Bytes of a binary field by its digits before and behind the point, 0 for more than four.
inline constexpr auto short_widths = [] {
    std::array<std::uint8_t, 1024> table{};
    for (unsigned form = 0; form < table.size(); ++form) {
        const int digits =
            integer_digits(static_cast<field_desc>(form)) + decimals(static_cast<field_desc>(form));
        table[form] = digits <= 4 ? 2 : digits <= 8 ? 4 : 0;
    }
    return table;
}();
inline int short_binary_width(field_desc desc) {
    return desc & fd_binary ? short_widths[desc & (fd_integers | fd_decimals)] : 0;
}

inline double load_short_binary(const std::uint8_t* field, field_desc desc, int width) {
    std::int32_t stored;
    if (width == 2) {
        const std::uint16_t bits = get_be16(field);
        stored = desc & fd_signed ? static_cast<std::int16_t>(bits) : bits;
    } else {
        const std::uint32_t bits = get_be32(field);
        if (!(desc & fd_signed)) {
            const double value = bits;
            return desc & fd_decimals ? value / powers_of_ten[decimals(desc)] : value;
        }
        stored = static_cast<std::int32_t>(bits);
    }
    return desc & fd_decimals ? stored / powers_of_ten[decimals(desc)] : stored;
}

inline void push_stored(const std::uint8_t* field, field_desc desc, char type) {
    const int width = short_binary_width(desc);
    if (width == 0) return pushfld(field, desc, type);
    push_number(load_short_binary(field, desc, width), type);
}

inline void store_short_binary(double value, field_desc desc, int width, std::uint8_t* field) {
    constexpr double safe = 2147483000;
    const int places = decimals(desc);
    const double scaled = std::fabs(places == 0 ? value : value * powers_of_ten[places]);
    if (!(scaled < safe)) return store_val(value, desc, field);
    auto stored = static_cast<std::int32_t>(scaled);
    stored += scaled - stored >= 0.49999998;
    if (value < 0 && (desc & fd_signed)) stored = -stored;
    if (width == 2)
        put_be16(field, static_cast<std::uint16_t>(stored));
    else
        put_be32(field, static_cast<std::uint32_t>(stored));
}

inline void store_value(std::uint8_t* field, field_desc desc, char type) {
    const int width = short_binary_width(desc);
    if (width == 0 || sp != 0 || !is_numeric(st_desc[0])) return store(field, desc, type);
    sp = -1;
    store_short_binary(stack[0].number, desc, width, field);
}
