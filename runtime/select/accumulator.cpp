#include "runtime/select/accumulator.h"

#include <cmath>

#include "language/keywords.h"
#include "lib/program_hooks.h"
#include "lib/text.h"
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
    constexpr double steps = 1e8;  // below these, calculated amounts differ by their rounding only
    const double value = stack[entry].number;
    const double rounded = (std::fabs(value) < coarse_from ? std::round(value * steps) / steps : value) + 0.0;
    return {reinterpret_cast<const char*>(&rounded), sizeof rounded};
}

// A million amounts must still add up to the cent.
static void add_to_sum(accumulator& total, double value) {
    const double sum = total.number + value;
    const bool small = std::fabs(total.number) >= std::fabs(value);
    total.lost += small ? (total.number - sum) + value : (value - sum) + total.number;
    total.number = sum;
}

static void keep_extreme(accumulator& extreme, int entry, int sign) {
    if (extreme.numeric) {
        if (extreme.count == 0 || sign * cmp(stack[entry].number, extreme.number) > 0)
            extreme.number = stack[entry].number;
    } else if (extreme.count == 0 || sign * cmp(stack_text(entry), extreme.text) > 0) {
        extreme.text = stack_text(entry);
    }
}

void accumulator::add() {
    if (sp < 0) operror();
    const int entry = sp--;
    if (distinct && !seen.insert(identity(entry)).second) return;
    numeric = is_numeric(st_desc[entry]);
    type = st_type[entry];
    switch (function) {
        case aggregate_function::count: break;
        case aggregate_function::sum:
        case aggregate_function::average:
            if (!numeric) operror();
            add_to_sum(*this, stack[entry].number);
            break;
        case aggregate_function::minimum: keep_extreme(*this, entry, -1); break;
        case aggregate_function::maximum: keep_extreme(*this, entry, 1); break;
        case aggregate_function::unknown: miscerror("Internal error in proc_aggr");
    }
    ++count;
}

void accumulator::clear() {
    count = 0;
    number = lost = 0;
    text.clear();
    if (!seen.empty()) seen = {};
}

void accumulator::push() const {
    switch (function) {
        case aggregate_function::count: return push_number(static_cast<double>(count));
        case aggregate_function::sum: return push_number(number + lost);
        case aggregate_function::average:
            return push_number(count > 0 ? (number + lost) / static_cast<double>(count) : 0);
        default:
            if (numeric) return push_number(number, type);
            push_text(reinterpret_cast<const std::uint8_t*>(text.data()),
                      static_cast<field_desc>(text.size()));
    }
}
