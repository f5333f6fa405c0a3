// A set of record numbers in one vector. It is a list as long as that is short, or takes less room than a bit
// for each record of the file; then it becomes these bits, behind a word of 0.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

using record_numbers = std::vector<std::uint32_t>;

void pack_numbers(record_numbers& numbers);
void add_number_bit(record_numbers& numbers, std::uint32_t number);
void take_out_numbers(record_numbers& numbers, std::vector<std::uint32_t>& of);  // all that are in the set

inline bool holds_bits(const record_numbers& numbers) {
    return !numbers.empty() && numbers.front() == 0;
}
inline void add_number(record_numbers& numbers, std::uint32_t number) {  // from 1
    if (holds_bits(numbers)) return add_number_bit(numbers, number);
    numbers.push_back(number);
    constexpr std::size_t short_list = 1024;
    const std::size_t count = numbers.size();
    if (count >= short_list && (count & (count - 1)) == 0) pack_numbers(numbers);
}
