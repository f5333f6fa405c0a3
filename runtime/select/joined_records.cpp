/*
 * Holds records as one block of equal lengths and keeps, for each joined field, a list of their
 * numbers sorted by value. The order of calls is add for each record, put_in_order once, then
 * find, whose binary search relies on the sorted lists.
 */
#include "runtime/select/joined_records.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "lib/text.h"
#include "lib/values/value_stack.h"

bool has_plain_value(const object_field& field) {
    return field.occurs == 1 && !(is_numeric(field.desc) && (field.desc & (fd_float | fd_rounded)));
}

bool can_look_up(const object_field& field, const object_field& partner) {
    return has_plain_value(field) && has_plain_value(partner) &&
           is_numeric(field.desc) == is_numeric(partner.desc);
}

joined_records::joined_records(std::size_t bytes, std::span<const held_field> joined) : length(bytes) {
    for (const held_field& field : joined) orders.push_back({field, {}});
}

bool joined_records::add(const std::uint8_t* record) {
    constexpr std::size_t most_memory = 128 << 20;
    // The lists are counted along with the bytes, though they are only filled later. The limit is
    // 128 << 20 = 134217728 bytes, tested before the record is added.
    if (records.size() + count * orders.size() * sizeof count > most_memory) return false;
    records.insert(records.end(), record, record + length);
    ++count;
    return true;
}

// Texts that are equal for a comparison are the same here. Its own order won't do: between a text and the
// same one with its padding can stand one that goes on behind a line end.
static plain_value without_padding(plain_value value) {
    // Cuts at a NUL, then drops blanks and control characters at the end, so "AB  " and "AB" sort
    // and compare as one.
    value.text = before_nul(value.text);
    while (!value.text.empty() && static_cast<unsigned char>(value.text.back()) <= ' ')
        value.text.remove_suffix(1);
    return value;
}

plain_value joined_records::value(const field_order& by, std::uint32_t number) const {
    return without_padding(value_in(at(number) + by.field.offset, by.field.desc));
}

template <class Value>
static std::vector<std::uint32_t> in_order(std::uint32_t count, Value value_of) {
    // Pairs with the same value are sorted by their number.
    std::vector<std::pair<decltype(value_of(0)), std::uint32_t>> values;
    values.reserve(count);
    for (std::uint32_t number = 0; number < count; ++number) values.emplace_back(value_of(number), number);
    std::ranges::sort(values);
    std::vector<std::uint32_t> numbers(count);
    std::ranges::transform(values, numbers.begin(), [](const auto& each) { return each.second; });
    return numbers;
}

void joined_records::put_in_order() {
    for (field_order& by : orders)
        by.numbers = is_numeric(by.field.desc)
                         ? in_order(count, [&](std::uint32_t each) { return value(by, each).number; })
                         : in_order(count, [&](std::uint32_t each) { return value(by, each).text; });
}

// Below 0, 0 or above 0; also 0 for numbers that are only nearly equal for a comparison.
static int side_of(const plain_value& value, const plain_value& sought) {
    // Within the margin numbers count as equal, so a search can bring a near value, but doesn't
    // miss one for a rounding error.
    if (!value.numeric) return value.text.compare(sought.text);
    const double margin = 2 * decimal_error(std::fabs(sought.number));
    return value.number < sought.number - margin ? -1 : value.number > sought.number + margin;
}

// Each known value gives a stretch of its field's list, and the shortest is taken. With 40 matches
// for one field and 3 for another, those 3 come back without a test of the first field, so the
// caller must still test them.
std::vector<std::uint32_t> joined_records::find(std::span<const std::optional<plain_value>> values) const {
    std::optional<std::span<const std::uint32_t>> fewest;
    for (std::size_t i = 0; i < orders.size(); ++i) {
        if (!values[i]) continue;
        const plain_value sought = without_padding(*values[i]);
        const auto side = [&](std::uint32_t number) { return side_of(value(orders[i], number), sought); };
        const auto& all = orders[i].numbers;
        const auto first = std::ranges::partition_point(all, [&](auto each) { return side(each) < 0; });
        const auto last = std::partition_point(first, all.end(), [&](auto each) { return side(each) == 0; });
        const std::span<const std::uint32_t> found(first, last);
        if (!fewest || found.size() < fewest->size()) fewest = found;
    }
    // With no value known, all records are returned. This needs at least one joined field, which
    // hold ensures.
    const std::span<const std::uint32_t> found = fewest.value_or(orders.front().numbers);
    std::vector<std::uint32_t> numbers(found.begin(), found.end());
    // From the order of values back to the order of adding.
    std::ranges::sort(numbers);
    return numbers;
}
