// Counts, totals and extremes of values, for whoever groups rows. Values come from the value stack and go
// back there.
#pragma once

#include <cstdint>
#include <string>
#include <unordered_set>

#include "lib/values/column_type.h"

enum class aggregate_function { unknown, count, sum, average, minimum, maximum };
aggregate_function aggregate_of_word(std::uint32_t word);  // the id of the function's keyword

// A million amounts must still add up to the cent.
struct running_sum {
    double number = 0, lost = 0;  // `lost`: what rounding has taken from the number
    double magnitude = 0;  // of all amounts together: so exact is the sum, however little is left of it

    void add(double value);
    double value() const;  // without the error that doubles bring into amounts
};

struct accumulator {
    aggregate_function function = aggregate_function::unknown;
    bool distinct = false;  // equal values count once
    bool numeric = true;    // the result, as long as no value says otherwise

    std::int64_t count = 0;
    running_sum sum{};
    double extreme = 0;
    column_type type = column_type::numeric;
    std::string text;
    std::unordered_set<std::string> seen;

    // A plain count needs no value: `++count` will do.
    bool needs_value() const { return function != aggregate_function::count || distinct; }
    void add();  // pops the value
    void clear();
    void push() const;  // a text stays valid until the next change
};
