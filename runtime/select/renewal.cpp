// The rows of a screen hold what their records hold by now, whoever has changed these since they were read.
// Where a record has got the number of another one, the row goes on with that.
#include <utility>

#include "dbaccess/places.h"
#include "dbaccess/record_layer.h"
#include "lib/values/stored_values.h"
#include "runtime/select/engine.h"

using row_image = std::vector<std::uint8_t>;

// A joined row begins with one record number for each object, in the order of select.objects, so
// the third object has its number at 2 * rowid_length. The object must be in that list, or the
// place lies behind the numbers.
static std::ptrdiff_t place_of_number(const sel_state& select, const sel_object& object) {
    return (std::ranges::find(select.objects, &object) - select.objects.begin()) * rowid_length;
}

static bool is_missing(const sel_state& select, const sel_object& object, const std::uint8_t* row) {
    row_id rowid;
    std::copy_n(row + place_of_number(select, object), rowid_length, rowid.begin());
    return rowid_is_null(rowid);
}
static bool is_missing(const sel_state& select, const sel_object& object) {
    return is_missing(select, object, select.row);
}

// Compares stored bytes, so before must be an earlier copy of a row with the same layout.
static bool has_changed(const sel_state& select, const sel_item& item, const row_image& before) {
    return std::memcmp(select.row + item.place, &before[item.place], item.field.width()) != 0;
}

// The ring links the items that a join makes equal and leads back to the item itself, which ends
// the walk. Items without an object are passed over.
static bool is_joined_to(const sel_item& item, const sel_object* wanted) {  // null: to any other
    for (const sel_item* other = item.ring; other != &item; other = other->ring)
        if (other->object && other->object != item.object && (!wanted || other->object == wanted))
            return true;
    return false;
}

// Whether the fields of the others have a unique key of the object, with a part from this one.
static bool is_named_by(const sel_object& object, const sel_object* by) {
    const auto is_joined = [&](const object_key_part& part, const sel_object* to) {
        const sel_item* const item = obj_item_for_field(object, part.field);
        return item && is_joined_to(*item, to);
    };
    // Each part of one and the same unique key must be joined to some other object, and at least
    // one of them to by. With by null the second test adds nothing, and the question is whether
    // the others name the record completely.
    return std::ranges::any_of(usable_keys(object.info->layout), [&](const object_key& key) {
        return (key.flags & key_rec::unique) &&
               std::ranges::all_of(key.parts, [&](auto& part) { return is_joined(part, nullptr); }) &&
               std::ranges::any_of(key.parts, [&](auto& part) { return is_joined(part, by); });
    });
}

// By which fields of the others the row has this record: by one that has changed, if there is any. A record
// that the row has because of this one tells nothing, unless there is no other.
static std::vector<sel_join> joins_now(const sel_state& select, const sel_object& object,
                                       const row_image& before, bool also_by_followers = false) {
    std::vector<sel_join> joins;
    for (const sel_item* const item : object.items) {
        const sel_item* source = nullptr;
        for (const sel_item* other = item->ring; other != item; other = other->ring) {
            if (!other->object || other->object == &object || is_missing(select, *other->object)) continue;
            const bool is_changed = has_changed(select, *other, before);
            // If an order names its customer by the customer's unique key, the customer is in the
            // row because of the order. Its unchanged number would only lead back to the order
            // that was there before.
            if (!is_changed && !also_by_followers && is_named_by(*other->object, &object)) continue;
            // The first usable source stays until a changed one replaces it; among several changed
            // ones the last wins.
            if (!source || is_changed) source = other;
        }
        if (source) joins.push_back({item, source});
    }
    // The second pass also takes followers as sources. Its flag keeps it from calling itself
    // again, so the result can still be empty.
    return joins.empty() && !also_by_followers ? joins_now(select, object, before, true) : joins;
}

// Whether the record that has led to this one isn't in the row any more.
static bool has_lost_way(const sel_state& select, const sel_object& object, const row_image& before) {
    // The other object must have had a record in before and have none now. An object that was
    // missing all along has led to nothing and doesn't count.
    const auto has_led = [&](const sel_object* other) {
        return other != &object && other->group <= object.group && is_missing(select, *other) &&
               !is_missing(select, *other, before.data()) && is_named_by(object, other);
    };
    return std::ranges::any_of(select.objects, has_led) &&
           std::ranges::none_of(object.items, [&](auto* item) { return has_changed(select, *item, before); });
}

// Along the first key that begins with a joined field.
static row_id find_joined(const sel_state& select, sel_object& object, std::span<const sel_join> joins) {
    if (joins.empty()) return {};
    const auto join_of = [&](const object_key_part& part) {
        return std::ranges::find(joins, part.field,
                                 [](const sel_join& each) { return each.item->field.field; });
    };
    const auto keys = usable_keys(object.info->layout);
    // Without such a key the cursor opens on key number 0 with nothing pinned, and joins_hold
    // alone picks the record.
    const auto key = std::ranges::find_if(
        keys, [&](const object_key& each) { return join_of(each.parts.front()) != joins.end(); });
    const bool has_key = key != keys.end();
    side_trip trip(*object.info);
    object_cursor cursor;
    cursor.open(*object.info, has_key ? key->number : 0, object.field_list, sel_hooks.serve_signals);
    // Only an unbroken run of leading parts can be pinned. With a key on a, b, c and joins on a
    // and c, just a is pinned, and c is left to joins_hold.
    for (std::size_t part = 0; has_key && part < key->parts.size(); ++part) {
        const auto join = join_of(key->parts[part]);
        if (join == joins.end()) break;
        cursor.pin(static_cast<int>(part), select.row + join->source->place, join->source->field);
    }
    row_id rowid{};
    // Each candidate is written into the row before it is tested, because joins_hold looks at the
    // row. After a search without success the row therefore holds the last candidate's values, and
    // the caller has to replace them. A read that fails ends the search just like the end of the
    // records.
    while (rowid_is_null(rowid) && cursor.read(true) == 0) {
        put_into_row(select, object, cursor.record());
        if (!joins_hold(select, joins)) continue;
        if (rowid_is_null(object.info->rowid)) get_rowid(*object.info);
        rowid = object.info->rowid;
    }
    trip.go_back();
    return rowid;
}

// Runs the object's copies backwards, from the row to a record. Bytes of the record that the row
// doesn't hold stay zero.
static row_image record_in_row(const sel_state& select, const sel_object& object) {
    row_image record(object.info->layout.record_size);
    for (const sel_copy& copy : object.copies)
        std::memcpy(&record[copy.from], select.row + copy.to, copy.length);
    return record;
}

static row_image empty_record(const object_layout& layout) {
    row_image record(layout.record_size);
    for (const object_field& field : layout.fields)
        set_null_val(&record[field.offset], field.desc, field.type, field.occurs);
    return record;
}

// Both steps are needed: is_missing looks at the number alone, while the fields would go on
// showing the old values.
static void make_missing(const sel_state& select, const sel_object& object) {
    put_into_row(select, object, empty_record(object.info->layout).data());
    std::fill_n(select.row + place_of_number(select, object), rowid_length, 0);
}

// Without a record the row has empty values, and what should have led to one.
static joined_anew join_anew(const sel_state& select, sel_object& object, const row_image& before) {
    // These are taken before find_joined, which overwrites the object's part of the row with its
    // candidates.
    const bool was_missing = is_missing(select, object);
    const row_image old = record_in_row(select, object);
    const std::vector<sel_join> joins = joins_now(select, object, before);
    const row_id rowid = find_joined(select, object, joins);
    if (rowid_is_null(rowid)) {
        // An object that had no record gets back the values it had in the row; one that has just
        // lost its record is emptied.
        put_into_row(select, object, was_missing ? old.data() : empty_record(object.info->layout).data());
        // If an order now says customer 7 and there is none, the customer's number in the row
        // shows 7 beside empty fields.
        for (const auto& [item, source] : joins)
            convert_value(select.row + source->place, source->field, select.row + item->place, item->field);
    } else {
        object.is_null = false;
    }
    std::ranges::copy(rowid, select.row + place_of_number(select, object));
    return {object.info, rowid, record_in_row(select, object)};
}

std::vector<joined_anew> sel_renew_joined(const sel_state* select, std::span<const renewed_record> records) {
    if (select->identified < select->objects.size()) return {};  // such rows have no records
    // The copy must be made before any record goes in: a difference from it is what sets off the
    // search for joined records.
    const row_image before = select->joined_row;
    const auto is_entered = [&](const sel_object* object) {
        const auto renewed = std::ranges::find(records, object->info, &renewed_record::object);
        return renewed != records.end() && !renewed->record;
    };
    std::vector<const sel_object*> sought;
    const auto is_left = [&](const sel_object* object) {
        if (std::ranges::count(sought, object) > 0) return false;
        const bool lacks_record = is_missing(*select, *object);
        const std::vector<sel_join> joins = joins_now(*select, *object, before);
        // An object listed without a record is sought even though no source has changed. This is
        // how a record that is gone from its old number is found under a new one.
        if (lacks_record && is_entered(object)) return !joins.empty();
        if (joins.empty()) return !lacks_record && has_lost_way(*select, *object, before);
        // A changed source alone is no reason to search. If the order's customer goes from 5 to 7
        // and the customer in the row is already 7, the join holds and its record stays.
        return std::ranges::any_of(joins, [&](const sel_join& join) {
            return has_changed(*select, *join.source, before) &&
                   (lacks_record || !joins_hold(*select, {&join, 1}));
        });
    };
    for (const sel_object* const object : select->objects)
        for (const renewed_record& each : records) {
            if (each.object != object->info) continue;
            if (each.record) put_into_row(*select, *object, each.record);
            if (each.is_gone) make_missing(*select, *object);
        }
    std::vector<joined_anew> joined;
    // Each record found may change sources of further objects, so the search starts over from the
    // first object: a new customer can bring a new region. An object enters sought once and is
    // then passed over, which bounds the rounds by the number of objects.
    for (;;) {
        const auto left = std::ranges::find_if(select->objects, is_left);
        if (left == select->objects.end()) return joined;
        sought.push_back(*left);
        joined_anew anew = join_anew(*select, **left, before);
        // Missing before and after is no news for the caller, though the joined fields in the row
        // may have changed.
        const bool is_still_missing = rowid_is_null(anew.rowid) && is_missing(*select, **left, before.data());
        if (!is_still_missing) joined.push_back(std::move(anew));
    }
}

// The first key, as far as a sorted row has it.
static std::vector<sel_copy> key_in_sorted_row(const sel_state& select, const sel_object& object) {
    std::vector<sel_copy> key;
    const std::span<const object_key> keys = usable_keys(object.info->layout);
    if (keys.empty()) return key;
    for (const object_key_part& part : keys.front().parts) {
        const object_field& field = field_in(*object.info, part.field);
        const sel_item* const item = obj_item_for_field(object, part.field);
        // Parts that the sorted row lacks are left out, so the result may be only some of the key,
        // or empty.
        if (!object.whole_record && (!item || item->place >= select.sort_length)) continue;
        const int place = object.whole_record ? object.record_place + field.offset : item->place;
        key.push_back({field.offset, place, field.width()});
    }
    return key;
}

// Tells whether the record read by its number is still the one that was sorted. Where the row has
// no part of the key, there is nothing to compare and the answer is true.
bool has_own_key(const sel_state& select, const sel_object& object, const std::uint8_t* record) {
    return std::ranges::all_of(key_in_sorted_row(select, object), [&](const sel_copy& part) {
        return std::memcmp(select.row + part.to, record + part.from, part.length) == 0;
    });
}

// Brings a changed key into the sort file. If record 12 was sorted with key 5 and now has key 8,
// stored_record would otherwise find 8 where the sorted row says 5, and take the record for gone.
void sel_keep_renumbered(sel_state* select) {
    if (!select->has(sel_sort_built) || select->has(sel_rowid_mode | sel_no_row_yet) ||
        select->identified == 0 || select->sorted_row.empty())
        return;
    row_image row = select->sorted_row;
    for (const sel_object* const object : select->objects) {
        const std::ptrdiff_t number = place_of_number(*select, *object);
        // With a different number the row now shows another record, whose key must not go beside
        // the old number.
        if (!std::equal(&row[number], &row[number] + rowid_length, select->row + number)) continue;
        for (const sel_copy& part : key_in_sorted_row(*select, *object))
            std::memcpy(&row[part.to], select->row + part.to, part.length);
    }
    // The copy in memory follows only when the file has taken the row, so that the two stay alike.
    if (row != select->sorted_row && select->sorted.rewrite(row.data()) == 0) select->sorted_row = row;
}

// Empty when it is gone, also when another one has got its number in the file.
static row_image stored_record(const sel_state& select, const sel_object& object) {
    object_info& info = *object.info;
    side_trip trip(info);
    std::copy_n(select.row + place_of_number(select, object), rowid_length, isrowid.begin());
    bool is_there = set_rowid(info, object.field_list, false) == 0;
    const bool has_record =
        info.state == 'I' || info.state == 'M';  // a file server is asked once for each row
    if (is_there && !has_record) {
        info.o_flags &= ~ob_extracted;
        is_there = reread(info, 0, altrec.data(), object.field_list) == 0;
    }
    trip.go_back();
    // An error other than an absent record doesn't prove that it is gone, so the row keeps the
    // values it has.
    if (!is_there && !is_absent_record()) return record_in_row(select, object);
    if (!is_there || !has_own_key(select, object, altrec.data())) return {};
    // altrec is shared and the next object's read overwrites it, hence the copy.
    return {altrec.data(), altrec.data() + info.layout.record_size};
}

// False means that the row no longer stands. Rows that don't come from a screen's sort file, or
// have no record numbers, are left alone and count as standing.
bool renew_sorted_row(sel_state& select) {
    const bool is_of_sort = select.has(sel_of_screen) && select.has(sel_sort_built);
    if (!is_of_sort || select.has(sel_rowid_mode) || select.identified == 0) return true;
    std::vector<std::pair<const sel_object*, row_image>> stored;
    for (const sel_object* const object : select.objects) {
        if (is_missing(select, *object)) continue;
        row_image record = stored_record(select, *object);
        // A record that is gone is still noted if the others name it by a unique key, as
        // sel_renew_joined can then look for it under another number. Otherwise the row falls,
        // unless comes_without lets it stand.
        if (!record.empty() || is_named_by(*object, nullptr)) {
            stored.emplace_back(object, std::move(record));
        } else if (!comes_without(select, *object)) {
            make_missing(select, *object);
            return false;
        }
    }
    // The entries point into the images in stored, which must stay unchanged until
    // sel_renew_joined is done.
    std::vector<renewed_record> records;
    for (const auto& [object, record] : stored)
        if (!is_missing(select, *object))
            records.push_back({.object = object->info,
                               .record = record.empty() ? nullptr : record.data(),
                               .is_gone = record.empty()});
    sel_renew_joined(&select, records);
    // The result is read off the row itself: objects of group 0 or 1 must have a record by now,
    // those of higher groups may lack one.
    return std::ranges::none_of(select.objects, [&](const sel_object* object) {
        return object->group <= 1 && is_missing(select, *object);
    });
}
