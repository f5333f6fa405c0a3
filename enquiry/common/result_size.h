// How large the result of a calculation can be, in the runner, the generators and the builder alike.
#pragma once

#include <algorithm>

#include "lib/values/field_desc.h"

inline constexpr int most_result_digits = 18;

// A signed number of this kind of storage. Where not all digits fit, the decimals are kept.
inline field_desc result_desc(field_desc kind, int integers, int places) {
    places = std::min(places, most_result_digits);
    return make_desc(kind | fd_signed, std::min(integers, most_result_digits - places), places);
}
