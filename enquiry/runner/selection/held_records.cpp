/*
 * Keeps in memory the records of one object that lie within the WHERE limits, so that nested
 * reading can look up join partners instead of going through the file again. hold() reads the
 * object once and copies the named fields of its records, with the computed join values behind
 * them. joined() turns the records that are current now into sought values and gets the numbers of
 * the matches, and show() copies one match back to where its fields stand. The constructor fixes
 * the layout, so copying, lookup and show() must keep to the same order of fields, partners and
 * values.
 */
#include "enquiry/runner/selection/held_records.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>
#include <utility>

#include "dbaccess/passed_records.h"
#include "enquiry/runner/plan/conditions.h"
#include "enquiry/runner/plan/planner.h"
#include "enquiry/runner/selection/selection.h"
#include "enquiry/runner/selection/values.h"
#include "lib/scoped_value.h"
#include "lib/values/value_stack.h"

static std::vector<value_join> value_joins_of(const query_head& head, const query_object& object) {
    const table_view code{.code = code_at(0), .code_length = code_area_size};
    // Known are fields of objects before this one in the reading order, and of objects that are
    // not in this enquiry's list: their values stand fixed while this object is searched.
    // Calculated and subscripted fields get an empty answer.
    const auto field_of = [&](code_link operation) -> tested_field {
        const query_field& field = field_numbered(get_code(operation, op_push_field_operands::field));
        if (field.is_calculated || get_code(operation, op_push_field_operands::subscript) != 0) return {};
        const auto later = std::ranges::find(head.objects, &object);
        const bool is_known = std::find(later, head.objects.end(), field.object) == head.objects.end();
        return {is_known                  ? value_origin::known
                : field.object == &object ? value_origin::own
                                          : value_origin::elsewhere,
                field.desc};
    };
    return find_value_joins(code, head.where, field_of);
}

held_records::held_records(const query_head& head, const query_object& object) {
    const where_analysis where(head.where);
    std::vector<joined_records::held_field> joined;
    std::size_t length = 0;
    for (const query_field* const field : head.fields) {
        if (field->object != &object) continue;
        if (has_plain_value(field->form()))
            if (auto ranges = where.ranges_of(*field)) limits.emplace_back(field, std::move(*ranges));
        const query_field* const partner = joined_field(*field, head.objects);
        // The length is still the field's own start here, as its width is added below. Fields of 4
        // and 10 bytes start at 0 and 4, and the first computed value then goes to 14.
        if (partner && can_look_up(field->form(), partner->form())) {
            joined.push_back({length, field->desc});
            partners.push_back(partner);
        }
        fields.push_back(field);
        length += static_cast<std::size_t>(field->width());
    }
    values = value_joins_of(head, object);
    for (const value_join& join : values) {
        joined.push_back({length, join.form});
        length += static_cast<std::size_t>(bytesize(join.form));
    }
    current.resize(length);
    if (!joined.empty()) records.emplace(length, joined);
}

std::shared_ptr<const held_records> held_records::hold(const query_head& head, query_object& object) {
    const statement_kind kind = enquiry.statement().kind;
    if (kind == statement_kind::update || kind == statement_kind::remove)
        return nullptr;  // reads what it wrote
    // A key part joined to another object already narrows the reading for each outer record.
    if (std::ranges::any_of(object.limits, &key_limit::joined_to)) return nullptr;
    const std::shared_ptr<held_records> held(new held_records(head, object));
    if (!held->records) return nullptr;
    object.cursor.start();
    record_numbers seen;  // others may move them ahead
    while (read_next(head, object))
        if ((object.file->state != 'I' || add_number(seen, record_number(object.file->rowid))) &&
            !held->add_current())
            return nullptr;
    // Comes after the last add() and before the records are handed out for lookups.
    held->records->put_in_order();
    return held;
}

// What a condition will compare; none for what is divided by zero.
static std::optional<plain_value> part_value(const chain_part& part) {
    sp = -1;
    run_chain(part.first, part.end);
    const int entry = std::exchange(sp, -1);
    if (!is_numeric(st_desc[entry])) return plain_value{false, 0, stack_text(entry)};
    const double number = compared_number(entry);
    return std::isnan(number) ? std::nullopt : std::optional(plain_value{true, number});
}

// True also for a record that is left out, since false makes hold() give up altogether.
bool held_records::add_current() {
    for (const auto& [field, ranges] : limits)
        if (!in_any_range(value_in(field->place, field->desc), ranges)) return true;
    std::uint8_t* to = current.data();
    for (const query_field* const field : fields) to = std::copy_n(field->place, field->width(), to);
    if (!put_own_values(values, part_value, to)) return true;  // no comparison with it is true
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
    // Follows the chain of null records. Where two forms in it differ, the original value may have
    // been lost on the way, and joined() then passes an empty entry.
    for (; field->object && field->object->is_null && field->sought; field = field->sought)
        if (field->desc != field->sought->desc) return false;
    return true;
}

std::vector<std::uint32_t> held_records::joined(query_head& head) const {
    const scoped_value joining(head.is_joining, true);
    std::vector<std::optional<plain_value>> sought;
    for (const query_field* const partner : partners)
        sought.push_back(has_tested_value(partner)
                             ? std::optional(value_in(value_of(*partner), partner->desc))
                             : std::nullopt);
    // Computed values follow the partners, in the order in which the constructor listed them,
    // since an entry is matched by its place.
    for (const value_join& join : values) sought.push_back(part_value(join.sought));
    return records->find(sought);
}
