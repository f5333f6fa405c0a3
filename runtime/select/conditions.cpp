// What the program's fields hold when a select begins, and the values that its compiled key ranges get from
// them. Rows and sections may change these fields: that must not change which rows come.
#include <algorithm>
#include <optional>
#include <span>

#include "runtime/select/engine.h"

// Keeps a select's own copies of the host fields its conditions use, and turns them into the
// bounds of its key ranges. take_host_values fills the copies, and evaluate_conditions then works
// from them alone, so it has to come second. follow_program does both steps for the fields that a
// screen's select follows. What sel_host_values returns can be passed back to take_host_values as
// `given`.
static bool take_host_value(sel_item& item, const std::uint8_t* value) {
    const std::span now(value, static_cast<std::size_t>(item.field.width()));
    if (std::ranges::equal(now, item.host_value)) return false;
    item.host_value.assign(now.begin(), now.end());
    return true;
}

// Only the program changes a field that stands in no record, and its screens go by what it holds now.
static bool is_followed(const sel_state& select, const sel_item& item) {
    const auto holds = [&](const object_info& object) {
        return object.layout.find(item.field.field) != nullptr;
    };
    return select.has(sel_of_screen) && std::ranges::none_of(select.program->objects, holds);
}

void take_host_values(sel_state& select, const host_values* given) {
    for (std::deque<sel_item>* const items : {&select.items, &select.hosts_of_branches}) {
        for (sel_item& item : *items) {
            if (!item.has(sel_item_rec::host_field)) continue;
            // The address is noted even when the value comes from `given`: the next follow_program
            // compares the two and takes what the program holds by then.
            if (is_followed(select, item)) item.followed = program_value(item);
            // A host field that `given` lacks falls back to the program's field.
            if (given && given->contains(item.record))
                item.host_value = given->at(item.record);
            else
                take_host_value(item, program_value(item));
        }
    }
}

host_values sel_host_values(const sel_state* select) {
    host_values values;
    for (const auto* const items : {&select->items, &select->hosts_of_branches})
        for (const sel_item& item : *items)
            if (item.has(sel_item_rec::host_field)) values[item.record] = item.host_value;
    return values;
}

void follow_program(sel_state& select) {
    bool any = false;
    // `|=` doesn't stop at the first change as `||` would, so the fields after it are brought up
    // to date too.
    for (sel_item& item : select.items) any |= item.followed && take_host_value(item, item.followed);
    if (any) evaluate_conditions(select);
}

static std::optional<plain_value> host_value(const sel_state& select, std::uint32_t operation) {
    const table_view& table = table_of(select);
    sel_item* const host = item_of_record(select, table.get(operation, op_column_operands::item));
    // An item of another select, or one that isn't a host field, has no value yet, and its bound
    // is left out.
    if (!host || !host->has(sel_item_rec::host_field)) return std::nullopt;
    const std::uint32_t subscript = table.get(operation, op_column_operands::subscript);
    // The subscript is resolved within the copy, so a later change of the program's field doesn't
    // reach the range.
    return value_in(
        sel_hooks.field_addr(host->host_value.data(), host->field.field, subscript, host->host_object),
        host->field.desc);
}

// What isn't known before the row is read has no value here.
static std::optional<plain_value> operand_value(const sel_state& select, std::uint32_t operation) {
    const table_view& table = table_of(select);
    switch (table.get(operation, op_record::code)) {
        case op_push_literal:
        case op_push_typed: {
            const field_desc desc = table.get(operation, op_literal_operands::desc);
            const std::uint32_t literal = table.get(operation, op_literal_operands::literal);
            return value_in(table.record(literal, is_numeric(desc) ? 1 : desc), desc);
        }
        case op_push_text: {
            std::uint16_t length = table.get(operation, op_text_operands::desc);
            const std::uint8_t* const text =
                sel_hooks.text_item(table.get(operation, op_text_operands::number), length);
            return value_in(text, length);
        }
        case op_push_column: return host_value(select, operation);
        default: return std::nullopt;
    }
}

void evaluate_ranges(const sel_state& select, sel_item& item) {
    const table_view& table = table_of(select);
    std::size_t count = 0;
    for (const auto alternative : table_list(table, item.conditions, key_range_rec::next)) {
        // Ranges of an earlier run are used again: with three alternatives the first run appends
        // three, and the next finds a size of 3 and only clears and refills them.
        if (count == item.ranges.size()) item.ranges.emplace_back();
        value_range& range = item.ranges[count++];
        range.clear();
        // A bound without a value is skipped, but its alternative keeps its place in `ranges`,
        // even with no bounds at all.
        for (const auto bound :
             table_list(table, table.get(alternative, key_range_rec::bounds), key_bound_rec::next))
            if (const auto value = operand_value(select, table.get(bound, key_bound_rec::value)))
                range.push_back({*value, table.get(bound, key_bound_rec::flags)});
    }
}

void evaluate_conditions(sel_state& select) {
    for (sel_item* const item : select.ranged) {
        evaluate_ranges(select, *item);
        // With a negative `limited_part` the ranges are worked out, but no cursor is told of them.
        if (item->limited_part >= 0) item->object->cursor.limit(item->limited_part, item->ranges);
    }
}
