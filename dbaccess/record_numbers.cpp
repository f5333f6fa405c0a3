#include "dbaccess/record_numbers.h"

#include <algorithm>
#include <utility>

static std::size_t word_of(std::uint32_t number) {
    return 1 + number / 32;
}

static std::uint32_t bit_of(std::uint32_t number) {
    return std::uint32_t{1} << number % 32;
}

void add_number_bit(record_numbers& numbers, std::uint32_t number) {
    if (word_of(number) >= numbers.size()) numbers.resize(word_of(number) + 1);
    numbers[word_of(number)] |= bit_of(number);
}

void pack_numbers(record_numbers& numbers) {
    const std::uint32_t highest = *std::ranges::max_element(numbers);
    if (word_of(highest) > 2 * numbers.size()) return;
    record_numbers bits(word_of(highest) + 1);
    for (const std::uint32_t number : numbers) add_number_bit(bits, number);
    numbers = std::move(bits);
}

void take_out_numbers(record_numbers& numbers, std::vector<std::uint32_t>& of) {
    const bool are_bits = holds_bits(numbers);
    if (!are_bits) std::ranges::sort(numbers);
    std::erase_if(of, [&](std::uint32_t number) {
        if (!are_bits) return std::ranges::binary_search(numbers, number);
        return word_of(number) < numbers.size() && (numbers[word_of(number)] & bit_of(number)) != 0;
    });
}
