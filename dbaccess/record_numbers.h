// A set of record numbers, which begin at 1, in one vector. It is a sorted list as long as that is short, or
// takes much less room than a bit for each record of the file; then it becomes these bits, behind a word of
// 0.
#pragma once

#include <cstdint>
#include <vector>

using record_numbers = std::vector<std::uint32_t>;

bool has_number(const record_numbers& numbers, std::uint32_t number);
bool add_another_number(record_numbers& numbers, std::uint32_t number);
// False when it was in the set.
inline bool add_number(record_numbers& numbers, std::uint32_t number) {
    if (!numbers.empty()) return add_another_number(numbers, number);
    numbers.push_back(number);
    return true;
}
void remove_number(record_numbers& numbers, std::uint32_t number);
