// Powers of ten and the largest values by number of digits, once for all. Who asks decides the rule: key
// ranges and counters hold 10^n - 1, while the language's max_value shows fifteen nines and then zeros.
#pragma once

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
