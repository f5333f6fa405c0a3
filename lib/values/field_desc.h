// The 16-bit field type word that compiler, value stack, drivers and every value conversion share.
#pragma once

#include <cstdint>

using field_desc = std::uint16_t;

inline constexpr field_desc fd_decimals = 0x001F;  // decimal places
inline constexpr field_desc fd_integers = 0x03E0;  // integer digits, shifted by fd_integer_shift
inline constexpr int fd_integer_shift = 5;
inline constexpr field_desc fd_signed = 0x0400;
inline constexpr field_desc fd_packed = 0x0800;  // packed decimal: exponent byte, then two digits a byte
inline constexpr field_desc fd_digits = 0x1000;  // ASCII digits
inline constexpr field_desc fd_binary = 0x2000;  // binary integer of 2, 4, 6 or 8 bytes
inline constexpr field_desc fd_float = 0x4000;
inline constexpr field_desc fd_numeric = 0x7800;  // any storage kind; without one the word is an alpha length
inline constexpr field_desc fd_rounded = 0x8000;

constexpr bool is_numeric(field_desc desc) {
    return (desc & fd_numeric) != 0;
}
constexpr int decimals(field_desc desc) {
    return desc & fd_decimals;
}
constexpr int integer_digits(field_desc desc) {
    return (desc & fd_integers) >> fd_integer_shift;
}
constexpr field_desc make_desc(field_desc kind, int integers, int decs) {
    return static_cast<field_desc>(kind | integers << fd_integer_shift | decs);
}
constexpr field_desc float_desc(int integers, int decs = 0) {
    return make_desc(fd_float, integers, decs);
}
constexpr field_desc signed_float_desc(int integers, int decs = 0) {
    return make_desc(fd_float | fd_signed, integers, decs);
}
constexpr field_desc binary_desc(int integers, int decs = 0) {
    return make_desc(fd_binary, integers, decs);
}

// The forms that go with booleans, dates, and all other moments.
inline constexpr field_desc desc_boolean = make_desc(fd_digits, 1, 0);
inline constexpr field_desc desc_date = binary_desc(4);
inline constexpr field_desc desc_time = binary_desc(8);
