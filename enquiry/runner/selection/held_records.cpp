#include "enquiry/runner/selection/held_records.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "dbaccess/passed_records.h"
#include "enquiry/runner/plan/conditions.h"
#include "enquiry/runner/plan/planner.h"
#include "enquiry/runner/selection/selection.h"
#include "enquiry/runner/selection/values.h"

held_records::held_records(const query_head& head, const query_object& object) {
    const where_analysis where(head.where);
    std::vector<joined_records::held_field> joined;
    std::size_t length = 0;
    for (const query_field* const field : head.fields) {
        if (field->object != &object) continue;
        if (has_plain_value(field->form()))
            if (auto ranges = where.ranges_of(*field)) limits.emplace_back(field, std::move(*ranges));
        const query_field* const partner = joined_field(*field, head.objects);
        if (partner && can_look_up(field->form(), partner->form())) {
            joined.push_back({length, field->desc});
            partners.push_back(partner);
        }
        fields.push_back(field);
        length += static_cast<std::size_t>(field->width());
    }
    current.resize(length);
    if (!joined.empty()) records.emplace(length, joined);
}

std::shared_ptr<const held_records> held_records::hold(const query_head& head, query_object& object) {
    const statement_kind kind = enquiry.statement().kind;
    if (kind == statement_kind::update || kind == statement_kind::remove)
        return nullptr;  // reads what it wrote
    if (std::ranges::any_of(object.limits, &key_limit::joined_to)) return nullptr;
    const std::shared_ptr<held_records> held(new held_records(head, object));
    if (!held->records) return nullptr;
    object.cursor.start();
    record_numbers seen;  // others may move them ahead
    while (read_next(head, object))
        if ((object.file->state != 'I' || add_number(seen, record_number(object.file->rowid))) &&
            !held->add_current())
            return nullptr;
    held->records->put_in_order();
    return held;
}

bool held_records::add_current() {
    for (const auto& [field, ranges] : limits)
        if (!in_any_range(value_in(field->place, field->desc), ranges)) return true;
    std::uint8_t* to = current.data();
    for (const query_field* const field : fields) to = std::copy_n(field->place, field->width(), to);
    return records->add(current.data());
}

void held_records::show(std::uint32_t number) const {
    const std::uint8_t* from = records->at(number);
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

std::vector<std::uint32_t> held_records::joined() const {
    std::vector<std::optional<plain_value>> sought;
    for (const query_field* const partner : partners)
        sought.push_back(has_tested_value(partner)
                             ? std::optional(value_in(value_of(*partner), partner->desc))
                             : std::nullopt);
    return records->find(sought);
}
