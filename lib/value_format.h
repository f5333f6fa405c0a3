// Storage widths and the plain text form of values, and numbers as users type them. Formatting under an edit
// mask is in lib/pictures.h.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The 16-bit field descriptor. Numeric: decimal places in bits 0 to 4, integer digits in bits 5 to 9, and one
// of the storage bits. With no bit of `desc_numeric` set the field is alpha and the whole word is its length.
inline constexpr std::uint16_t desc_signed = 0x0400;
inline constexpr std::uint16_t desc_decimal = 0x0800;  // packed decimal
inline constexpr std::uint16_t desc_digits = 0x1000;   // ASCII digits
inline constexpr std::uint16_t desc_binary = 0x2000;   // integer of 2, 4, 6 or 8 bytes
inline constexpr std::uint16_t desc_float = 0x4000;
inline constexpr std::uint16_t desc_numeric = 0x7800;

constexpr int decimal_digits(std::uint16_t descriptor) {
    return descriptor & 31;
}
constexpr int integer_digits(std::uint16_t descriptor) {
    return descriptor >> 5 & 31;
}

// Bytes of storage of one element.
int bytesize(std::uint16_t descriptor);

// 10 to the power |n|.
double power10(int n);

// A value at its full display width. Type letters: 'D' date, 'T' time of day, 'J' date-time stored as UTC and
// shown in local time, 'L' date-time shown as stored, '1' number with the currency sign, any other (normally
// 'N') number. A number that does not fit shows in exponent form, or as '?' all over.
std::string fmt_val(double value, std::uint16_t descriptor, char type);
// An alpha value, padded with blanks to `width`.
std::string fmt_alpha(std::string_view text, int width);
// A field as stored; type letters 'A' and 'S' are alpha.
std::string fmt_fld(const std::uint8_t* field, std::uint16_t descriptor, char type);

// One-shot flags for the next formatted value; each call clears them.
extern bool fmt_val_have_overflow;  // show '?' all over
extern bool is_external_field;      // the decimal point is '.', whatever the setting

// Reads a number with currency sign, separators, sign in front or behind, or CR or DR behind. 0, or -1 when
// the text is no number; the results are then untouched.
int get_num(std::string_view text, double& value, std::uint16_t& descriptor);
extern bool dr_neg;  // DR marks a negative number, not CR

// Converts a value between two stored fields of any kind.
void moveval(const std::uint8_t* source, std::uint16_t source_descriptor, char source_type,
             std::uint8_t* target, std::uint16_t target_descriptor, char target_type);
