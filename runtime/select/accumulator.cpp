/*
 * Folds values from the value stack into a count, sum, average, minimum or maximum. add() pops one
 * value, drops it when DISTINCT has met its equal before, and hands it to the running sum or to
 * the kept extreme; push() puts the result back on the stack. clear() empties the totals for the
 * next group but leaves the function and the value's type as they are. Sums carry their rounding
 * error in a second number until the result is asked for.
 */
#include "runtime/select/accumulator.h"

#include <cmath>

#include "language/keywords.h"
#include "lib/program_hooks.h"
#include "lib/text.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"

aggregate_function aggregate_of_word(std::uint32_t word) {
    switch (word & word_number) {
        case kw_count& word_number: return aggregate_function::count;
        case kw_sum& word_number: return aggregate_function::sum;
        case kw_average& word_number: return aggregate_function::average;
        case kw_minimum& word_number: return aggregate_function::minimum;
        case kw_maximum& word_number: return aggregate_function::maximum;
        default: return aggregate_function::unknown;
    }
}

// The same bytes for values that compare as equal.
static std::string identity(int entry) {
    if (!is_numeric(st_desc[entry])) {
        const std::string_view text = stack_text(entry);
        return std::string(strip_trail(text.substr(0, text.find('\0'))));
    }
    // 0.1 + 0.2 and 0.3 differ in their last bits, but both round to the same 8 places here.
    // Adding 0.0 turns -0.0 into 0.0, whose bytes would differ otherwise.
    constexpr double steps = 1e8;  // below these, calculated amounts differ by their rounding only
    const double value = stack[entry].number;
    const double rounded = (std::fabs(value) < coarse_from ? std::round(value * steps) / steps : value) + 0.0;
    return {reinterpret_cast<const char*>(&rounded), sizeof rounded};
}

void running_sum::add(double value) {
    const double sum = number + value;
    const bool small = std::fabs(number) >= std::fabs(value);
    // The smaller operand loses digits, so the error is worked out from the larger. With 1e16
    // kept, adding 1 leaves `number` at 1e16 and puts 1 into `lost`; adding -1e16 then gives 0 +
    // 1. Floating-point options that let the compiler reorder this would cancel it to 0.
    lost += small ? (number - sum) + value : (value - sum) + number;
    number = sum;
    magnitude += std::fabs(value);
}

double running_sum::value() const {
    constexpr int all_places = 15;
    const double sum = number + lost;
    return magnitude < 1 ? sum : nearest_amount(sum, all_places, magnitude);
}

static void keep_extreme(accumulator& kept, int entry, int sign) {
    if (kept.numeric) {
        const double number = stack[entry].number;
        // `sign` is 1 for the maximum and -1 for the minimum, which turns the comparison round. A
        // NaN replaces whatever is kept.
        if (kept.count == 0 || sign * cmp(number, kept.extreme) > 0 || std::isnan(number))
            kept.extreme = number;
    } else if (kept.count == 0 || sign * cmp(stack_text(entry), kept.text) > 0) {
        kept.text = stack_text(entry);
    }
}

void accumulator::add() {
    if (sp < 0) operror();
    const int entry = sp--;
    // A repeated value leaves here, before `count` changes, so AVERAGE DISTINCT of 10, 10, 20 is
    // 30 / 2 = 15.
    if (distinct && !seen.insert(identity(entry)).second) return;
    numeric = is_numeric(st_desc[entry]);
    type = st_type[entry];
    switch (function) {
        case aggregate_function::count: break;
        case aggregate_function::sum:
        case aggregate_function::average:
            if (!numeric) operror();
            sum.add(stack[entry].number);
            break;
        case aggregate_function::minimum: keep_extreme(*this, entry, -1); break;
        case aggregate_function::maximum: keep_extreme(*this, entry, 1); break;
        case aggregate_function::unknown: miscerror("Internal error in proc_aggr");
    }
    // Raised last, because keep_extreme takes a count of 0 as the sign that nothing is kept yet.
    ++count;
}

void accumulator::clear() {
    count = 0;
    sum = {};
    extreme = 0;
    text.clear();
    if (!seen.empty()) seen = {};
}

void accumulator::push() const {
    switch (function) {
        case aggregate_function::count: return push_number(static_cast<double>(count));
        case aggregate_function::sum: return push_number(sum.value());
        case aggregate_function::average:
            return push_number(count > 0 ? sum.value() / static_cast<double>(count) : 0);
        default:
            // Without values, this gives 0 or an empty text, depending on `numeric`, which clear()
            // doesn't touch.
            if (numeric) return push_number(extreme, type);
            push_text(reinterpret_cast<const std::uint8_t*>(text.data()),
                      static_cast<field_desc>(text.size()));
    }
}
