// Loads and stores binary fields, which nearly all numbers are, in line. What conversions mean stands in
// lib/values/stored_values.h; other forms and the rare values go there.
#pragma once

#include <array>
#include <cmath>

#include "lib/bytes.h"
#include "lib/values/number_tables.h"
#include "lib/values/value_stack.h"

// Bytes of a binary field, by its digits before and behind the point.
inline constexpr auto binary_bytes = [] {
    std::array<std::uint8_t, 1024> table{};
    for (unsigned form = 0; form < table.size(); ++form) {
        const int digits =
            integer_digits(static_cast<field_desc>(form)) + decimals(static_cast<field_desc>(form));
        table[form] = digits <= 4 ? 2 : digits <= 8 ? 4 : digits <= 13 ? 6 : 8;
    }
    return table;
}();
inline int binary_width(field_desc desc) {
    return binary_bytes[desc & (fd_integers | fd_decimals)];
}

// False for the numbers that a double doesn't hold exactly. Reads no more bytes than the field has: a
// processor waits long for a load that is wider than the store before it.
[[gnu::always_inline]] inline bool load_binary(const std::uint8_t* field, field_desc desc, double& value) {
    constexpr std::int64_t most_exact = std::int64_t{1} << 53;
    const bool with_sign = desc & fd_signed;
    switch (binary_width(desc)) {
        case 4: {
            const std::uint32_t bits = get_be32(field);
            value = with_sign ? static_cast<std::int32_t>(bits) : std::int64_t{bits};
            break;
        }
        case 2: {
            const std::uint16_t bits = get_be16(field);
            value = with_sign ? static_cast<std::int16_t>(bits) : bits;
            break;
        }
        case 6: {
            const std::int64_t high =
                with_sign ? static_cast<std::int16_t>(get_be16(field)) : get_be16(field);
            value = static_cast<double>(high * (std::int64_t{1} << 32) + get_be32(field + 2));
            break;
        }
        default: {
            const auto bits = static_cast<std::int64_t>(get_be64(field));
            if (bits > most_exact || bits < -most_exact) return false;
            value = static_cast<double>(bits);
        }
    }
    if (desc & fd_decimals) value /= powers_of_ten[decimals(desc)];
    return true;
}

[[gnu::always_inline]] inline void store_binary(double value, field_desc desc, std::uint8_t* field) {
    constexpr double too_large = 9e18;
    const double scaled = std::fabs(desc & fd_decimals ? value * powers_of_ten[decimals(desc)] : value);
    if (!(scaled < too_large)) [[unlikely]]
        return store_val(value, desc, field);
    auto stored = static_cast<std::int64_t>(scaled);
    stored += rounds_up(scaled, static_cast<double>(stored));
    if (value < 0 && (desc & fd_signed)) stored = -stored;
    switch (binary_width(desc)) {
        case 4: return put_be32(field, static_cast<std::uint32_t>(stored));
        case 2: return put_be16(field, static_cast<std::uint16_t>(stored));
        case 6:
            put_be16(field, static_cast<std::uint16_t>(stored >> 32));
            return put_be32(field + 2, static_cast<std::uint32_t>(stored));
        default: put_be64(field, static_cast<std::uint64_t>(stored));
    }
}
