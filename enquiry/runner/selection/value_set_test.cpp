/*
 * Checks the searched set against a std::set filled with the same values, first with little memory
 * and then with the default. Values pass through distinct_values into value_set, whose answers are
 * compared value by value.
 */
#include "enquiry/runner/selection/value_set.h"

#include <gtest/gtest.h>

#include <array>
#include <random>
#include <set>

#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"

TEST(value_set, answers_as_a_set_in_memory_does_wherever_its_values_lie) {
    constexpr field_desc desc = binary_desc(8) | fd_signed;
    constexpr int limit = 4000;
    for (const std::size_t memory : {std::size_t{4000}, value_set_memory}) {
        // Seeded afresh in each round, so both memory sizes get the same values.
        std::mt19937 chance(1);
        std::set<int> model;
        distinct_values source(desc, memory);
        for (int i = 0; i < 2 * limit; ++i) {
            // Gives -4000 to 3999, with repeats and gaps.
            const int value = static_cast<int>(chance() % (2 * limit)) - limit;
            std::array<std::uint8_t, 8> stored{};
            store_val(value, desc, stored.data());
            source.add(stored.data());
            model.insert(value);
        }
        value_set set(source, desc, memory);
        // Runs from -4001 to 4000, one step beyond either end of what can be drawn.
        for (int value = -limit - 1; value <= limit; ++value)
            ASSERT_EQ(set.relations_of({true, static_cast<double>(value)}),
                      (value < *model.rbegin() ? cmp_less : 0) | (value > *model.begin() ? cmp_greater : 0) |
                          (model.contains(value) ? cmp_equal : 0))
                << value << " with memory " << memory;
    }
}
