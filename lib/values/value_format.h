// Storage widths and the plain text form of values, and numbers as users type them. Formatting under an edit
// mask is in lib/values/pictures.h.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

// Bytes of storage of one element.
int bytesize(field_desc descriptor);

// 10 to the power |n|.
double power10(int n);

// The digits of a number rounded to so many decimal places, without the point: 12.345 at 2 places is "1235".
std::string rounded_digits(double magnitude, int places);

// The nearest number with so many decimals, as far as 15 digits go. It frees an amount from what doubles have
// added to it. From 10^13 on a number stays as it is, since its cents need more digits. The digits count from
// the largest number that it was made of.
double nearest_amount(double value, int places, double largest);
inline double nearest_amount(double value, int places) {
    return nearest_amount(value, places, value);
}

// Whether a number with these digits gets a sign: what shows as zero has none.
inline bool shows_negative(double value, std::string_view digits) {
    return value < 0 && digits != "0";
}

// The shortest text of a number, "-12.5": decimals up to eight, and only as far as the first 15 digits go.
// More would show what a double adds to an amount.
std::string plain_number(double value);

// For other programs: all decimal places, behind a full stop, and no blanks.
std::string external_number(double value, int places);

// A number of so many integer digits that finds no room in `width`: "1.2E+6", right-aligned, or '?' all over.
std::string exponent_form(double value, int digits, int width);

// The month of dates, in three characters or fewer: English names in capitals, configured ones as they are,
// or the English one where three bytes don't tell them from others. Values for other programs always have the
// English one, the whole name where "MAR" would be taken for another month here.
std::string short_month(int month);

// A value at its full display width. What is no moment shows as a number; one that does not fit in exponent
// form, or as '?' all over.
std::string fmt_val(double value, field_desc descriptor, column_type type);
// The columns that a value takes.
int dispsize(field_desc descriptor, column_type type);
// An alpha value, padded with blanks to `width`.
std::string fmt_alpha(std::string_view text, int width);
// The same with room for so many letters, which may have more bytes.
std::string fmt_letters(std::string_view text, int columns);
// A field as stored.
std::string fmt_fld(const std::uint8_t* field, field_desc descriptor, column_type type);

// One-shot flags for the next formatted value; each call clears them.
extern bool fmt_val_have_overflow;  // show '?' all over
extern bool is_external_field;      // the decimal point is '.' and months are English, whatever the settings

// Reads a number with currency sign, separators, sign in front or behind, or CR or DR behind. 0, or -1 when
// the text is no number; the results are then untouched.
int get_num(std::string_view text, double& value, field_desc& descriptor);
// The same for what programs write: where users have a decimal comma, their 1.234 is a thousand and more.
int get_written_num(std::string_view text, double& value, field_desc& descriptor);
extern bool dr_neg;  // DR marks a negative number, not CR

// Converts a value between two stored fields of any kind.
void moveval(const std::uint8_t* source, field_desc source_descriptor, column_type source_type,
             std::uint8_t* target, field_desc target_descriptor, column_type target_type);
