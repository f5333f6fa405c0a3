// Gives the compiled key ranges of a select their values. WHERE sees the program's fields as they are at each
// row, so the ranges follow them, too.
#include <cstring>
#include <optional>

#include "runtime/select/engine.h"

static std::optional<plain_value> host_value(const sel_state& select, sel_item& ranged,
                                             std::uint32_t operation) {
    const table_view& table = table_of(select);
    const sel_item* const host = item_of_record(select, table.get(operation, op_column_operands::item));
    if (!host || !host->has(sel_item_rec::host_field)) return std::nullopt;
    const std::uint32_t subscript = table.get(operation, op_column_operands::subscript);
    const const_bytes value(sel_hooks.field_addr(nullptr, host->field.field, subscript, host->host_object),
                            host->field.size);
    ranged.subscripted_host |= subscript != 0;
    if (ranged.hosts.empty() || ranged.hosts.back().data() != value.data()) {
        ranged.hosts.push_back(value);
        ranged.host_values.insert(ranged.host_values.end(), value.begin(), value.end());
    }
    return value_in(value.data(), host->field.desc);
}

// What isn't known before the row is read has no value here.
static std::optional<plain_value> operand_value(const sel_state& select, sel_item& ranged,
                                                std::uint32_t operation) {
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
        case op_push_column: return host_value(select, ranged, operation);
        default: return std::nullopt;
    }
}

void evaluate_ranges(const sel_state& select, sel_item& item) {
    const table_view& table = table_of(select);
    item.hosts.clear();
    item.host_values.clear();
    std::size_t count = 0;
    for (const auto alternative : table_list(table, item.conditions, key_range_rec::next)) {
        if (count == item.ranges.size()) item.ranges.emplace_back();
        value_range& range = item.ranges[count++];
        range.clear();
        for (const auto bound :
             table_list(table, table.get(alternative, key_range_rec::bounds), key_bound_rec::next))
            if (const auto value = operand_value(select, item, table.get(bound, key_bound_rec::value)))
                range.push_back({*value, table.get(bound, key_bound_rec::flags)});
    }
}

static bool hosts_changed(const sel_item& item) {
    const std::uint8_t* kept = item.host_values.data();
    for (const const_bytes host : item.hosts) {
        if (std::memcmp(host.data(), kept, host.size()) != 0) return true;
        kept += host.size();
    }
    return item.subscripted_host;
}

void evaluate_conditions(sel_state& select, bool only_changed) {
    for (sel_item* const item : select.ranged) {
        if (only_changed && !hosts_changed(*item)) continue;
        evaluate_ranges(select, *item);
        if (item->limited_part >= 0) item->object->cursor.limit(item->limited_part, item->ranges);
    }
}
