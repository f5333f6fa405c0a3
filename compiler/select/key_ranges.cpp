/*
 * Turns comparisons with a key into a list of ranges and combines such lists for AND and OR.
 * range_from_test makes the list for one comparison; range_and intersects two lists pair by pair,
 * range_or unites them, and both pass their result through in_order, which sorts and merges. An
 * empty list as an operand means no restriction, not that nothing matches. Bounds of LIKE or with
 * an unknown value can't be compared, so they are carried along unchanged.
 */
#include "compiler/select/key_ranges.h"

#include <algorithm>

#include "lib/table/operations.h"
#include "lib/table/table_format.h"
#include "lib/values/value_stack.h"

constexpr int lower = key_bound_rec::lower, upper = key_bound_rec::upper,
              inclusive = key_bound_rec::inclusive;
// range_from_test uses the bits of a comparison directly as bound flags, so both sets must agree.
static_assert(lower == op_condition::greater && upper == op_condition::less &&
              inclusive == op_condition::equal && key_bound_rec::like == op_condition::like);

constexpr std::size_t most_ranges = 100, most_bounds = 200;

static bool is_comparable(const range_bound& bound) {
    return !(bound.flags & key_bound_rec::like) && !std::holds_alternative<std::monostate>(bound.value.known);
}

static bool can_be_ordered(const range_entry& range) {
    return std::ranges::all_of(range, is_comparable);
}

// Both values must be known and of the same kind; std::get throws for a mixture of number and
// string.
static int cmp_bound_values(const range_bound& a, const range_bound& b) {
    if (const double* number = std::get_if<double>(&a.value.known))
        return cmp(*number, std::get<double>(b.value.known));
    return cmp(std::get<std::string>(a.value.known), std::get<std::string>(b.value.known));
}

// The known bound of one side; null for an open end.
static const range_bound* end_of(const range_entry& range, int side) {
    const auto found = std::ranges::find_if(
        range, [side](const range_bound& bound) { return is_comparable(bound) && (bound.flags & side); });
    return found == range.end() ? nullptr : &*found;
}

// Of two bounds of one side, whether the first lets in less.
static bool is_tighter(const range_bound* a, const range_bound* b) {
    // An open end is never the tighter one, and a bound is tighter than an open end.
    if (!a || !b) return a != nullptr;
    const int order = cmp_bound_values(*a, *b);
    // At the same value the bound that excludes it is tighter: > 5 lets in less than >= 5.
    if (order == 0) return !(a->flags & inclusive) && (b->flags & inclusive);
    return (a->flags & lower) ? order > 0 : order < 0;
}

static range_entry bounds_and(const range_entry& x, const range_entry& y) {
    range_entry both;
    for (const range_entry* range : {&x, &y})
        for (const range_bound& bound : *range)
            if (!is_comparable(bound)) both.push_back(bound);
    // Lower goes in before upper, and range_merge relies on the upper bound being last. From >= 1,
    // < 10 and > 5 come > 5 and < 10.
    for (int side : {lower, upper}) {
        const range_bound *of_x = end_of(x, side), *of_y = end_of(y, side);
        if (const range_bound* tighter = is_tighter(of_y, of_x) ? of_y : of_x) both.push_back(*tighter);
    }
    return both;
}

static bool is_empty(const range_entry& range) {
    const range_bound *low = end_of(range, lower), *high = end_of(range, upper);
    if (!low || !high) return false;
    const int order = cmp_bound_values(*low, *high);
    return order > 0 || (order == 0 && !((low->flags | high->flags) & inclusive));
}

// Widens a range over one that starts no earlier; false when there is a gap between them.
static bool range_merge(range_entry& first, const range_entry& second) {
    const range_bound *high = end_of(first, upper), *next_low = end_of(second, lower);
    if (high && next_low && cmp_bound_values(*high, *next_low) < 0) return false;
    const range_bound* next_high = end_of(second, upper);
    // Nothing to do if the first range already reaches as far. Otherwise its upper bound, the last
    // element, is replaced or, for an open end, dropped: 1 to 5 and 3 to 8 become 1 to 8.
    if (!is_tighter(high, next_high)) return true;
    first.pop_back();
    if (next_high) first.push_back(*next_high);
    return true;
}

static range_list in_order(range_list ranges) {
    // Ranges with a bound that can't be compared go behind the others, unsorted and unmerged.
    const auto others = std::stable_partition(ranges.begin(), ranges.end(), can_be_ordered);
    // Open starts come first, then rising lower bounds. range_merge needs this, as it never moves
    // a lower bound.
    std::stable_sort(ranges.begin(), others, [](const range_entry& a, const range_entry& b) {
        return is_tighter(end_of(b, lower), end_of(a, lower));
    });
    range_list merged;
    for (auto range = ranges.begin(); range != others; ++range)
        if (merged.empty() || !range_merge(merged.back(), *range)) merged.push_back(*range);
    merged.insert(merged.end(), others, ranges.end());
    return merged;
}

range_list range_from_test(const bound_value& value, int comparison, bool reversed) {
    int flags = comparison & op_condition::outcomes;
    // "Not equal" gives no range and so doesn't restrict the key.
    if ((flags & lower) && (flags & upper)) return {};
    if (comparison & op_condition::like)
        return reversed ? range_list{} : range_list{{{value, key_bound_rec::like | inclusive}}};
    if (flags == inclusive) return {{{value, lower | inclusive}, {value, upper | inclusive}}};
    // With the sides exchanged, 5 < key arrives as an upper bound and becomes the lower bound key
    // > 5.
    if (reversed) flags ^= lower | upper;
    return {{{value, flags}}};
}

range_list range_and(const range_list& a, const range_list& b) {
    if (a.empty() || b.empty()) return a.empty() ? b : a;
    range_list ranges;
    // Contradictory pairs drop out: < 3 or > 7, combined with >= 2 and <= 5, leaves >= 2 and < 3.
    for (const range_entry& x : a)
        for (const range_entry& y : b)
            if (range_entry both = bounds_and(x, y); !is_empty(both)) ranges.push_back(std::move(both));
    return in_order(std::move(ranges));
}

range_list range_or(const range_list& a, const range_list& b) {
    // If one side of an OR doesn't restrict the key, the whole doesn't.
    if (a.empty() || b.empty()) return {};
    range_list ranges = a;
    ranges.insert(ranges.end(), b.begin(), b.end());
    return in_order(std::move(ranges));
}

bool is_one_equality(const range_list& ranges) {
    if (ranges.size() != 1 || ranges[0].size() != 2) return false;
    const range_bound &first = ranges[0][0], &second = ranges[0][1];
    // Compares ids and not values, so an equality with an unknown value is recognised, too.
    return first.value.id == second.value.id && (first.flags | second.flags) == (lower | upper | inclusive);
}

bool is_too_complicated(const range_list& ranges) {
    std::size_t bounds = 0;
    for (const range_entry& range : ranges) bounds += range.size();
    // Exactly 100 ranges or 200 bounds are still accepted.
    return ranges.size() > most_ranges || bounds > most_bounds;
}
