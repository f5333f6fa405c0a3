// Powers of ten, the largest values by number of digits, and how exact amounts are, once for all. Who asks
// decides the rule: key ranges and counters hold 10^n - 1, while the language's max_value shows fifteen nines
// and then zeros.
#pragma once

#include <algorithm>
#include <array>

__extension__ using exact_integer = unsigned __int128;

constexpr exact_integer exact_power_of_ten(int n) {
    exact_integer power = 1;
    while (n-- > 0) power *= 10;
    return power;
}

// 10^0 to 10^38. Divide by them; a product with a reciprocal would change amounts of money in their last
// digit.
inline constexpr auto powers_of_ten = [] {
    std::array<double, 39> table{};
    for (int n = 0; n < 39; ++n) table[n] = static_cast<double>(exact_power_of_ten(n));
    return table;
}();

inline constexpr int most_digits = 20;

// 10^n - 1 for n = 0 to 20. Beyond 15 digits the nearest double may be 10^n itself.
inline constexpr auto largest_of_digits = [] {
    std::array<double, most_digits + 1> table{};
    for (int n = 0; n <= most_digits; ++n) table[n] = static_cast<double>(exact_power_of_ten(n) - 1);
    return table;
}();

// The same up to 15 digits, then fifteen nines followed by zeros, which print as they should.
inline constexpr auto largest_shown = [] {
    std::array<double, most_digits + 1> table = largest_of_digits;
    for (int n = 16; n <= most_digits; ++n)
        table[n] = static_cast<double>((exact_power_of_ten(15) - 1) * exact_power_of_ten(n - 15));
    return table;
}();

// How far a decimal amount and its sums can be off as a double. Doubles get coarser with their size, so a
// fixed margin would stop doing its work at a few million with two decimals; this one never spans two numbers
// of fifteen digits.
inline constexpr double least_error = 2e-8;
inline constexpr double coarse_from = 4e7;  // up to here the error is the least one
constexpr double decimal_error(double magnitude) {
    if (magnitude < coarse_from) [[likely]]
        return least_error;
    return std::clamp(magnitude * 0x1p-51, least_error, 0.2);
}

// Whether a number from 0 is rounded up from its whole part. A fraction that misses the half by no more than
// its error is one: 1.005 in cents is 100.49999999999999.
constexpr bool rounds_up(double magnitude, double whole) {
    if (magnitude < coarse_from) [[likely]]
        return magnitude - whole >= 0.49999998;
    return magnitude - whole >= 0.5 - decimal_error(magnitude);
}
