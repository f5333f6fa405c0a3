// Sorted rows that have lost their OUTER record since they were read. What that was joined to must still
// come: in its other rows, or else once with empty values, as if there had been no record.
#include <string>
#include <utility>

#include "lib/values/stored_values.h"
#include "runtime/select/engine.h"

static bool is_in_group(const sel_state& select, const sel_object& object, int group) {
    if (object.group == group) return true;
    const auto around = std::ranges::find(select.objects, object.parent_group, &sel_object::group);
    return object.parent_group > 1 && around != select.objects.end() && is_in_group(select, **around, group);
}

static std::string records_beside(const sel_state& select, int group, const std::uint8_t* row) {
    std::string records;
    for (const sel_object* const object : select.objects) {
        if (!is_in_group(select, *object, group)) records.append(row, row + rowid_length);
        row += rowid_length;
    }
    return records;
}

// What it is joined by stays.
static void put_empty_group(const sel_state& select, int group) {
    const auto is_known = [&](const sel_item* item) {
        for (const sel_item* other = item->ring; other != item; other = other->ring)
            if (other->object && !is_in_group(select, *other->object, group)) return true;
        return false;
    };
    std::uint8_t* number = select.row;
    for (const sel_object* const object : select.objects) {
        std::uint8_t* const own_number = std::exchange(number, number + rowid_length);
        if (!is_in_group(select, *object, group)) continue;
        std::fill_n(own_number, rowid_length, 0);
        const auto put_empty = [&](int place, const object_field& field) {
            set_null_val(select.row + place, field.desc, field.type, field.occurs);
        };
        for (const sel_item* const item : object->items)
            if (!is_known(item)) put_empty(item->place, item->field);
        if (!object->whole_record) continue;
        for (const object_field& field : object->info->layout.fields)
            if (const sel_item* const item = obj_item_for_field(*object, field.field);
                !item || !is_known(item))
                put_empty(object->record_place + field.offset, field);
    }
}

bool comes_without(sel_state& select, const sel_object& lost) {
    if (lost.group <= 1) return false;
    auto& rows = select.rows_beside_group[lost.group];
    if (rows.empty())
        select.sorted.visit(
            [&](const std::uint8_t* row) { ++rows[records_beside(select, lost.group, row)]; });
    // A loop meets each row once, and a screen goes up and down.
    int& count = rows[records_beside(select, lost.group, select.row)];
    if ((select.has(sel_of_screen) ? count - 1 : --count) > 0) return false;
    put_empty_group(select, lost.group);
    return true;
}
