/*
 * Does the same to the set and to a std::set and compares the answers, with a fixed seed so that
 * each run is alike.
 */
#include "dbaccess/record_numbers.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

// In a small file, in a large one, and where the numbers become greater and greater.
TEST(record_numbers, keep_many_numbers_in_little_room) {
    std::mt19937 random(32);
    for (const std::uint32_t growth : {0u, 50u, 500u}) {
        record_numbers numbers;
        std::set<std::uint32_t> added;
        std::uint32_t highest = 5000;
        for (int i = 0; i < 30000; ++i, highest += growth) {
            const std::uint32_t number = random() % highest + 1;
            EXPECT_EQ(add_number(numbers, number), added.insert(number).second) << number;
        }
        // In bytes: bits take highest / 8, and a growing vector may hold twice that. Without
        // growth the limit is 1250 + 8192 = 9442.
        EXPECT_LE(numbers.capacity() * sizeof numbers[0], highest / 4 + 8192) << growth;

        for (int i = 0; i < 1000; ++i) {
            const std::uint32_t number = random() % (highest + 100) + 1;
            if (i % 4 == 0) remove_number(numbers, number), added.erase(number);
            EXPECT_EQ(has_number(numbers, number), added.contains(number)) << number;
        }
    }
}
