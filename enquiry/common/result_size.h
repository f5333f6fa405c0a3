// How large the result of a calculation can be, in the runner, the generators and the builder alike.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "lib/values/field_desc.h"
#include "lib/values/number_tables.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"

inline constexpr int most_result_digits = 18;

// A signed number of this kind of storage. Where not all digits fit, the decimals are kept.
inline field_desc result_desc(field_desc kind, int integers, int places) {
    places = std::min(places, most_result_digits);
    return make_desc(kind | fd_signed, std::min(integers, most_result_digits - places), places);
}

// What a calculated column keeps. Equal amounts must have the same bytes, since a report's groups go by them,
// and a balance that goes on from row to row must not gather the errors of doubles.
inline double calculated_amount(double value, field_desc desc) {
    constexpr int usual_places = 8;
    return nearest_amount(value, std::max(decimals(desc), usual_places));
}

// Such a column (fd_rounded) compares as the number that it shows: nobody can ask for decimals that he
// doesn't see.
inline double compared_amount(double value, field_desc desc) {
    constexpr double exact = 1e15;
    const double scaled = std::fabs(value) * power10(decimals(desc)), whole = std::floor(scaled);
    if (!(desc & fd_rounded) || !(scaled < exact)) return value;
    return std::copysign((whole + rounds_up(scaled, whole)) / power10(decimals(desc)), value);
}

// The form in which a number shows whole that may have outgrown its field's digits, as a large sum does.
inline field_desc desc_with_room(double number, field_desc desc) {
    const int digits = static_cast<int>(rounded_digits(std::fabs(number), decimals(desc)).size());
    const int integers =
        std::max(integer_digits(desc), std::min(digits - decimals(desc), most_result_digits));
    return make_desc(desc & ~fd_integers, integers, 0);
}

// Whether a stored number is the one wanted, but for its decimals. A large one loses its first digits.
inline bool holds_number(const std::uint8_t* place, field_desc desc, double wanted) {
    constexpr double precision = 1e-12;  // with room for what a conversion loses
    double stored;
    get_val(place, desc, stored);
    return std::fabs(stored - wanted) < 1 / power10(decimals(desc)) + std::fabs(wanted) * precision;
}
