#include "enquiry/runner/selection/held_records.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>
#include <span>
#include <utility>

#include "dbaccess/passed_records.h"
#include "enquiry/runner/plan/conditions.h"
#include "enquiry/runner/plan/planner.h"
#include "enquiry/runner/selection/selection.h"
#include "enquiry/runner/selection/values.h"
#include "lib/text.h"
#include "lib/values/value_stack.h"

static bool has_plain_values(const query_field& field) {
    return field.occurs == 1 && !(is_numeric(field.desc) && (field.desc & (fd_float | fd_rounded)));
}

held_records::held_records(const query_head& head, const query_object& object) {
    const where_analysis where(head.where);
    for (const query_field* const field : head.fields) {
        if (field->object != &object) continue;
        if (has_plain_values(*field)) {
            const query_field* const partner = joined_field(*field, head.objects);
            if (partner && has_plain_values(*partner) && is_numeric(field->desc) == is_numeric(partner->desc))
                orders.push_back({field, partner, length, {}});
            if (auto ranges = where.ranges_of(*field)) limits.emplace_back(field, std::move(*ranges));
        }
        fields.push_back(field);
        length += static_cast<std::size_t>(field->width());
    }
}

std::shared_ptr<const held_records> held_records::hold(const query_head& head, query_object& object) {
    const statement_kind kind = enquiry.statement().kind;
    if (kind == statement_kind::update || kind == statement_kind::remove)
        return nullptr;  // reads what it wrote
    if (std::ranges::any_of(object.limits, &key_limit::joined_to)) return nullptr;
    const std::shared_ptr<held_records> held(new held_records(head, object));
    if (held->orders.empty()) return nullptr;
    object.cursor.start();
    record_numbers seen;  // others may move them ahead
    while (read_next(head, object))
        if ((object.file->state != 'I' || add_number(seen, record_number(object.file->rowid))) &&
            !held->add_current())
            return nullptr;
    held->put_in_order();
    return held;
}

bool held_records::add_current() {
    constexpr std::size_t most_memory = 128 << 20;
    for (const auto& [field, ranges] : limits)
        if (!in_any_range(value_in(field->place, field->desc), ranges)) return true;
    if (records.size() + count * orders.size() * sizeof count > most_memory) return false;
    for (const query_field* const field : fields)
        records.insert(records.end(), field->place, field->place + field->width());
    for (joined_field_order& by : orders) by.numbers.push_back(count);
    ++count;
    return true;
}

// Texts that are equal for a comparison are the same here. Its own order won't do: between a text and the same
// one with its padding can stand one that goes on behind a line end.
static int cmp_texts(const plain_value& a, const plain_value& b) {
    const auto without_padding = [](std::string_view text) {
        text = before_nul(text);
        while (!text.empty() && static_cast<unsigned char>(text.back()) <= ' ') text.remove_suffix(1);
        return text;
    };
    return without_padding(a.text).compare(without_padding(b.text));
}

void held_records::put_in_order() {
    for (joined_field_order& by : orders)
        std::ranges::sort(by.numbers, [&](std::uint32_t one, std::uint32_t other) {
            const plain_value a = value(by, one), b = value(by, other);
            return a.numeric ? a.number < b.number : cmp_texts(a, b) < 0;
        });
}

void held_records::show(std::uint32_t number) const {
    const std::uint8_t* from = &records[number * length];
    for (const query_field* const field : fields) {
        std::memcpy(field->place, from, static_cast<std::size_t>(field->width()));
        from += field->width();
    }
}

// A null record's field may be too small for the value that it stands for, which the conditions test.
static bool has_tested_value(const query_field* field) {
    for (; field->object && field->object->is_null && field->sought; field = field->sought)
        if (field->desc != field->sought->desc) return false;
    return true;
}

// Below 0, 0 or above 0; also 0 for numbers that are only nearly equal for a comparison.
static int side_of(const plain_value& value, const plain_value& sought) {
    if (!value.numeric) return cmp_texts(value, sought);
    const double margin = 2 * decimal_error(std::fabs(sought.number));
    return value.number < sought.number - margin ? -1 : value.number > sought.number + margin;
}

std::vector<std::uint32_t> held_records::joined() const {
    std::optional<std::span<const std::uint32_t>> fewest;
    for (const joined_field_order& by : orders) {
        if (!has_tested_value(by.partner)) continue;
        const plain_value sought = value_in(value_of(*by.partner), by.partner->desc);
        const auto first = std::ranges::partition_point(
            by.numbers, [&](std::uint32_t number) { return side_of(value(by, number), sought) < 0; });
        const auto last = std::partition_point(first, by.numbers.end(), [&](std::uint32_t number) {
            return side_of(value(by, number), sought) == 0;
        });
        const std::span<const std::uint32_t> found(first, last);
        if (!fewest || found.size() < fewest->size()) fewest = found;
    }
    const std::span<const std::uint32_t> found = fewest.value_or(orders.front().numbers);
    std::vector<std::uint32_t> numbers(found.begin(), found.end());
    std::ranges::sort(numbers);
    return numbers;
}
