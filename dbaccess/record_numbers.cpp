/*
 * Adds, finds and removes numbers in either form of the set. The first word tells the form, as no
 * list can begin with 0. Only an addition turns a list into bits, and nothing turns it back.
 */
#include "dbaccess/record_numbers.h"

#include <algorithm>
#include <cstddef>
#include <utility>

static std::size_t word_of(std::uint32_t number) {
    // Word 0 is the mark, so 33 has bit 1 of word 2.
    return 1 + number / 32;
}

static std::uint32_t bit_of(std::uint32_t number) {
    return std::uint32_t{1} << number % 32;
}

static bool holds_bits(const record_numbers& numbers) {
    return !numbers.empty() && numbers.front() == 0;
}

[[gnu::noinline]] static void make_room(record_numbers& bits, std::uint32_t number) {
    bits.resize(word_of(number) + 1);
}

static bool add_bit(record_numbers& bits, std::uint32_t number) {
    if (word_of(number) >= bits.size()) make_room(bits, number);
    std::uint32_t& word = bits[word_of(number)];
    return std::exchange(word, word | bit_of(number)) != word;
}

static bool is_worth_bits(const record_numbers& list) {
    constexpr std::size_t short_list = 64, words_for_each = 128;
    const std::size_t count = list.size();
    // Looks only at 64, 128, 256 and so on, so that additions seldom pay for it. With 64 numbers,
    // the highest may be 262143: 1 + 8191 = 64 * 128 words.
    return count >= short_list && (count & (count - 1)) == 0 &&
           word_of(list.back()) <= count * words_for_each;
}

[[gnu::noinline]] static bool add_to_list(record_numbers& numbers, std::uint32_t number) {
    // The list must not be empty, which add_number sees to. Growing numbers are appended without a
    // search.
    const auto place = number > numbers.back() ? numbers.end() : std::ranges::lower_bound(numbers, number);
    if (place != numbers.end() && *place == number) return false;
    numbers.insert(place, number);
    if (is_worth_bits(numbers)) {
        record_numbers bits(word_of(numbers.back()) + 1);
        for (const std::uint32_t each : numbers) add_bit(bits, each);
        numbers = std::move(bits);
    }
    return true;
}

bool add_another_number(record_numbers& numbers, std::uint32_t number) {
    return holds_bits(numbers) ? add_bit(numbers, number) : add_to_list(numbers, number);
}

bool has_number(const record_numbers& numbers, std::uint32_t number) {
    if (!holds_bits(numbers)) return std::ranges::binary_search(numbers, number);
    return word_of(number) < numbers.size() && (numbers[word_of(number)] & bit_of(number)) != 0;
}

void remove_number(record_numbers& numbers, std::uint32_t number) {
    if (holds_bits(numbers)) {
        // A number beyond the last word was never added.
        if (word_of(number) < numbers.size()) numbers[word_of(number)] &= ~bit_of(number);
        return;
    }
    const auto place = std::ranges::lower_bound(numbers, number);
    if (place != numbers.end() && *place == number) numbers.erase(place);
}
