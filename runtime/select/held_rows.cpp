// The row that the sections of a loop are about to see. They may have changed its records since these were
// read, or have used its objects: it gets what is stored now, and its records become the current ones again.
#include <cstring>

#include "dbaccess/places.h"
#include "dbaccess/record_layer.h"
#include "runtime/select/engine.h"

// The row's record once more, with a lock. False when somebody has changed it since: the row would undo that.
static bool lock_row_again(sel_state& select) {
    sel_object& object = first_object(select);
    const std::uint8_t* const record = object.cursor.record();
    const std::vector<std::uint8_t> shown(record, record + object.info->layout.record_size);
    const bool sorted = select.has(sel_sort_built);
    const bool was_read = sorted ? read_row_record(select, sel_rowid(&select), true) == 0
                                 : reread(*object.info, get_lock, altrec.data()) == 0;
    return was_read && std::ranges::equal(shown, std::span(sorted ? record : altrec.data(), shown.size()));
}

static void keep_shown_record(sel_object& object) {
    const std::uint8_t* const record = object.cursor.record();
    object.shown_rowid = object.row_record;
    object.shown_record.assign(record, record + object.info->layout.record_size);
}

// None where the object has empty values in the row, and for rows that don't stand for records.
static row_id rowid_in_row(const sel_state& select, std::size_t number) {
    const sel_object& object = *select.objects[number];
    const bool is_sorted = select.has(sel_sort_built);
    if (select.has(sel_grouped | sel_union) || (!is_sorted && object.is_null)) return {};
    if (!is_sorted) return object.row_record;
    row_id rowid{};
    if (number < select.identified)
        std::copy_n(select.row + number * rowid_length, rowid_length, rowid.begin());
    return rowid;
}

static bool fail_as_missing() {
    iserrno = ISERR_NOT_FOUND;
    return false;
}

// Into `altrec`. False with ISERR_NOT_FOUND when it is gone, also when another one has got its number.
static bool read_again(const sel_state& select, const sel_object& object, const row_id& rowid,
                       bool is_there = false) {
    object_info& info = *object.info;
    const std::uint32_t number = place_number(rowid);
    if (has_number(object.loop.gone, number)) return fail_as_missing();
    isrowid = rowid;
    if (!is_there && set_rowid(info, object.field_list, false) != 0) return false;
    info.o_flags &= ~ob_extracted;
    if (reread(info, 0, altrec.data(), object.field_list) != 0) return false;
    const bool is_same = !select.has(sel_sort_built) ? is_record_read(info, object.loop, altrec.data())
                                                     : has_number(object.loop.renamed_records, number) ||
                                                           has_own_key(select, object, altrec.data());
    return is_same || fail_as_missing();
}

static bool read_sorted_again(const sel_state& select, const sel_object& object, const row_id& rowid) {
    side_trip trip(*object.info);
    const bool was_read = read_again(select, object, rowid);
    const int error = iserrno;
    trip.go_back();
    iserrno = error;
    return was_read;
}

static bool stands_on_record(const sel_state& select, const sel_object& object) {
    const object_info& info = *object.info;
    return object.loop.place == running_loop::here && info.selection == select.owner &&
           info.rowid == object.loop.rowid && !(info.o_flags & (ob_no_current | ob_all_keys));
}

// The loop goes on from where it has come to the record, also when the program has given that another key.
static bool read_in_place(const sel_state& select, const sel_object& object) {
    object_info& info = *object.info;
    const std::uint32_t kept = info.o_flags & ob_rewritten;
    info.o_flags &= ~kept;
    const bool was_read = read_again(select, object, object.loop.rowid, true);
    info.o_flags |= kept;
    return was_read;
}

static bool read_loops_record(const sel_state& select, const sel_object& object, const row_id& rowid) {
    leave_loop(*object.info);
    const bool was_read = read_again(select, object, rowid);
    if (was_read) object.info->selection = select.owner;
    return was_read;
}

// The program may have changed the row's record since it was read: what is stored now goes into its fields.
// Unless the rows are sorted, it becomes the object's current record. False when there is none.
static bool take_stored(sel_state& select, std::size_t number) {
    sel_object& object = *select.objects[number];
    const row_id rowid = rowid_in_row(select, number);
    if (rowid_is_null(rowid) || !is_changed(object.loop, rowid)) return false;
    const bool was_read = select.has(sel_sort_built)         ? read_sorted_again(select, object, rowid)
                          : stands_on_record(select, object) ? read_in_place(select, object)
                                                             : read_loops_record(select, object, rowid);
    if (!was_read) return false;
    if (select.as_read.empty()) select.as_read = select.joined_row;
    put_into_row(select, object, altrec.data());
    return true;
}

static bool is_lost(const sel_state& select, std::size_t number) {
    const sel_object& object = *select.objects[number];
    if (!object.loop.any_noted || !object.is_of_one_row) return false;
    const row_id rowid = rowid_in_row(select, number);
    if (rowid_is_null(rowid)) return false;
    if (has_number(object.loop.gone, place_number(rowid))) return true;
    return object.loop.any_changed && !read_sorted_again(select, object, rowid) && is_absent_record();
}

bool has_lost_record(sel_state& select) {
    if (select.has(sel_of_screen | sel_rowid_mode)) return false;
    for (std::size_t i = 0; i < select.identified; ++i)
        if (is_lost(select, i) && !comes_without(select, *select.objects[i])) return true;
    return false;
}

void sel_hold_row(sel_state* select, bool renews) {
    if (renews && select->has(sel_rowid_mode)) keep_shown_record(first_object(*select));
    if (select->has(sel_union) && !select->has(sel_sort_built)) return hold_union_row(*select);
    const bool has_records = !select->has(sel_grouped | sel_union) &&
                             (select->has(sel_rowid_mode) || !select->has(sel_sort_built));
    const bool is_known = select->has(sel_rowid_mode) || !select->has(sel_sort_built);
    for (std::size_t i = 0; i < select->objects.size(); ++i) {
        sel_object* const object = select->objects[i];
        object_info& info = *object->info;
        object->loop.shown = is_known ? object->row_record : row_id{};
        const bool is_renewed =
            object->loop.any_noted && !select->has(sel_rowid_mode) && take_stored(*select, i);
        if (has_records && (is_renewed || object->loop.place == running_loop::here)) continue;
        const bool in_place = has_records && (select->has(sel_sort_built) || is_in_place(*select, *object));
        if (!in_place || (select->has(sel_rowid_mode) && !lock_row_again(*select)))
            info.o_flags |= ob_extracted;
    }
}
