// What the files of the SELECT engine share among each other.
#pragma once

#include <algorithm>
#include <cstring>
#include <optional>

#include "dbaccess/dbaccess.h"
#include "lib/scoped_value.h"
#include "lib/table/table_view.h"
#include "runtime/select/select.h"

inline constexpr int most_select_objects = 20;
inline constexpr int rowid_length = sizeof(row_id);

inline const table_view& table_of(const sel_state& select) {
    return *select.program->table;
}
inline sel_object& first_object(const sel_state& select) {
    return *select.objects.front();
}
inline bool is_descending(const sel_item& item) {
    return item.has(sel_item_rec::descending);
}
inline bool same_ring(const sel_item& a, const sel_item& b) {
    const sel_item* member = &a;
    while (member != &b && member->ring != &a) member = member->ring;
    return member == &b;
}
inline sel_item* obj_item_for_field(const sel_object& object, std::uint32_t field) {
    const auto found = std::ranges::find(object.items, field, [](auto* item) { return item->field.field; });
    return found == object.items.end() ? nullptr : *found;
}
inline void put_into_row(const sel_state& select, const sel_object& object, const std::uint8_t* record) {
    for (const sel_copy& copy : object.copies)
        std::memcpy(select.row + copy.to, record + copy.from, copy.length);
}
inline bool is_result_column(const sel_item& item) {
    return item.has(sel_item_rec::selected) &&
           !item.has(sel_item_rec::ring_duplicate | sel_item_rec::host_field);
}
// The object_rec through which the item's field is addressed in the program.
inline std::uint32_t object_link(const sel_item& item) {
    return item.object ? item.object->info->layout.link : item.host_object;
}
inline std::uint8_t* program_value(const sel_item& item) {
    return sel_hooks.field_addr(nullptr, item.field.field, 0, object_link(item));
}

// building.cpp
void sel_build(sel_state& select, std::span<const sel_sort_field> sort_fields);
void sel_alloc_rows(sel_state& select);
sel_item* item_of_record(const sel_state& select, std::uint32_t record);  // null for another select's

// lifecycle.cpp
sel_aggr* find_aggregate(std::uint32_t record);  // among the active selects
// The active select with this `owner`; null for 0 and for one that has ended.
sel_state* select_of_owner(std::int32_t owner);

// planner.cpp
void sel_plan(sel_state& select, select_hooks::plan_detail detail);

// conditions.cpp
void take_host_values(sel_state& select,
                      const host_values* given = nullptr);  // else from the program's fields
void follow_program(sel_state& select);                     // a screen's select
void evaluate_conditions(sel_state& select);  // gives ranges and cursors the values that were taken
void evaluate_ranges(const sel_state& select, sel_item& item);

// The sources of rows. Each returns as `sel_fetch` does.
int join_fetch(sel_state& select, bool forwards);   // join.cpp
int union_fetch(sel_state& select, bool forwards);  // unions.cpp
void hold_union_row(sel_state& select);             // unions.cpp: that of its branch
int sort_fetch(sel_state& select, bool forwards);   // sorting.cpp
using row_source = int (*)(sel_state& select, bool forwards);
int group_fetch(sel_state& select, bool forwards, row_source source);  // groups.cpp
int unsorted_fetch(sel_state& select, bool forwards);                  // fetch.cpp
void begin_reading(sel_state& select);                                 // fetch.cpp

// join.cpp: makes a record of the only object current, reads it and tests it. ISERR_NOT_FOUND when it is gone
// or no longer qualifies.
int read_row_record(sel_state& select, const row_id& rowid, bool lock);
bool joins_hold(const sel_state& select, std::span<const sel_join> joins);  // in the row
void continue_from_record(sel_state& select);  // the next fetch reads on from the first object's current one
// Whether the object stands, perhaps once more, where the select has left it.
bool return_into_place(const sel_state& select, sel_object& object);
inline bool is_in_place(const sel_state& select, sel_object& object) {
    const bool was_left = object.loop.place != running_loop::here || object.info->selection != select.owner;
    return !was_left || return_into_place(select, object);
}

// held_rows.cpp
// Whether the program has deleted a record since it was sorted that this row alone shows.
bool has_lost_record(sel_state& select);

// outer_losses.cpp
// Whether a sorted row whose record of this object is gone comes all the same, then with empty values: the
// object is OUTER, and no other row has what it was joined to.
bool comes_without(sel_state& select, const sel_object& lost);

// rows.cpp
void push_value(const plain_value& value);
void compute_columns(sel_state& select, bool of_group);
void compute_renewed_row(sel_state& select);  // that has got other records than `as_read`
// Of the row, before a condition does it; none where that would divide by zero.
std::optional<plain_value> part_value(sel_state& select, const chain_part& part);
bool row_passes(const sel_state& select, std::uint32_t condition,  // 0 is none
                std::span<const chain_part> fulfilled = {});       // comparisons in it that hold
// For a scope a division by zero is no value that the select goes on with.
struct division_guard {
    explicit division_guard(const sel_state& select);
    scoped_value<void (*)()> hook;
};
void convert_value(const std::uint8_t* from, const object_field& form, std::uint8_t* to,
                   const object_field& field);
void find_field_places(sel_state& select);
void put_read(std::uint8_t* to, const std::uint8_t* value, int size);  // into the fields

// renewal.cpp
// The sort file of a screen has the row as it was when that was built. False when it is none any more: one of
// its records is gone, or has another number, and no other one is joined in its place.
bool renew_sorted_row(sel_state& select);
// Whether it is the record that the sorted row was made of, and not another one with its number, as far as
// the row's columns tell.
bool has_own_key(const sel_state& select, const sel_object& object, const std::uint8_t* record);

// sorting.cpp
int sel_build_sort(sel_state& select, bool quiet);
int position_sort_file(sel_state& select);  // at the values in the program's fields

// positioning.cpp
int get_scroll_sel(sel_state& select, bool forwards);
void log_row(sel_state& select);
void log_row_as_gone(sel_state& select);  // the current one
