// The values that a condition allows for one field, as a list of ranges, and how AND and OR combine such
// lists. A list may allow more than the condition does, never less: it only tells where an index need not be
// read. Nothing here knows tables or operations, so every compiler of conditions can use it.
#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

// What a field is compared with.
struct bound_value {
    std::uint32_t id = 0;  // the caller's; the same id is the same value
    std::variant<std::monostate, double, std::string> known = {};  // nothing when only the run will tell
};

struct range_bound {
    bound_value value;
    int flags;  // those of key_bound_rec: lower or upper, and inclusive; or like and inclusive
};

// All bounds of a range hold: those whose value isn't known and patterns, then at most one lower and one
// upper.
using range_entry = std::vector<range_bound>;

// Alternatives; none means any value. Those of known values ascend and lie apart, the others follow them.
using range_list = std::vector<range_entry>;

// "field OP value", or with `reversed` "value OP field"; `comparison` has the flags of op_condition.
range_list range_from_test(const bound_value& value, int comparison, bool reversed);
// Conditions that contradict each other give no restriction: the condition itself refuses every record.
range_list range_and(const range_list& a, const range_list& b);
range_list range_or(const range_list& a, const range_list& b);

bool is_one_equality(const range_list& ranges);
bool is_too_complicated(const range_list& ranges);  // more ranges or bounds than are worth keeping
