/*
 * Fetches rows for the running screen and brings its objects back to their records after program
 * code has used them. scr_fetch is the way in for paging: it reads on until a row reaches the
 * fields and passes the user's filter. For the second task, row_stay notes a record_place and the
 * last seen contents for each object of the selection, and its end() returns to those that have
 * moved. That goes through return_to, which rereads a record only when the object is no longer at
 * it.
 */
#include "runtime/screens/lists/screen_rows.h"

#include <algorithm>
#include <cstring>

#include "dbaccess/record_layer.h"
#include "runtime/field_addressing.h"
#include "runtime/screens/lists/row_progress.h"
#include "runtime/screens/lists/user_filters.h"
#include "runtime/screens/screen_state.h"

bool has_current_row(op_link routine) {
    if (scr->selection) return sel_status(scr->selection) == sel_on_row;
    const object_info* const object = primary_object(routine);
    // A screen without a selection and without a primary object counts as having a row.
    return !object || !(object->o_flags & ob_no_current);
}

bool reread_row(op_link routine, bool lock) {
    return sel_reread(table_get(routine, screen_rec::s_primary), scr->selection, lock, true) == 0;
}

bool current_row_into_fields(op_link routine) {
    // In this mode the record is read again from the file, so this can fail for a row that was
    // current a moment ago.
    if (scr->selection->has(sel_rowid_mode) && primary_object(routine)) return reread_row(routine, false);
    return sel_mv_fields(scr->selection);
}

op_link selected_fields(const object_info& object) {
    if (!scr->selection) return 0;
    const auto found = std::ranges::find(scr->selection->objects, &object, &sel_object::info);
    return found == scr->selection->objects.end() ? 0 : (*found)->field_list;
}

static bool fetch_into_fields(sel_direction direction) {
    // A row that can't be moved into the fields is passed over; only a failing sel_fetch ends the
    // search.
    while (sel_fetch(scr->selection, direction) == 0)
        if (sel_mv_fields(scr->selection)) return true;
    return false;
}

static void abandon_filters() {
    scr->grid->filters.clear();
    message(
        "NOTE: Ignoring all existing column filters!\nExit the data grid or change views to reactivate "
        "filters.");
    // From here on scr_fetch returns false at once, so callers see the end of the rows for as long
    // as the flag is set.
    scr->flags |= frame_filter_abandoned;
}

// A filter of the user's may keep out most of a large file, so he may give up waiting for the next row.
static bool fetch_with_progress(sel_direction direction) {
    row_progress progress(row_progress::filtering);
    bool found = false, cancelled = false;
    // A match ends the loop before the cancel test, so a row that was found is not thrown away. An
    // interrupt counts only once the progress is shown, which takes more than two seconds.
    while (!cancelled && fetch_into_fields(direction) && !(found = scr_user_filter())) {
        progress.show_when_due();
        cancelled = progress.is_shown() && progress.is_cancelled();
    }
    progress.end();
    if (cancelled) abandon_filters();
    return found;
}

bool scr_fetch(sel_direction direction) {
    if (scr->flags & frame_filter_abandoned) return false;
    // An export takes the plain loop below: the filter still applies, but the pass can't be
    // cancelled and so can't abandon the filters halfway.
    if (scr->grid && !scr->grid->filters.empty() && !(scr->flags & frame_exporting))
        return fetch_with_progress(direction);
    while (fetch_into_fields(direction))
        if (scr_user_filter()) return true;
    return false;
}

// --- while the program uses the objects

std::vector<std::uint8_t> as_stored(object_info& object) {
    std::vector<std::uint8_t> record(object.layout.record_size);
    // An empty result stands for a record that couldn't be had; callers must expect it.
    if (object_io(object, io_op::saved_copy, 0, record.data()) != 0) record.clear();
    return record;
}

std::vector<std::uint8_t> as_last_seen(object_info& object) {
    return object.known.empty() && object.o_fd >= 0 ? as_stored(object) : object.known;
}

void put_into_fields(object_info& object, const std::vector<std::uint8_t>& record) {
    // Must be taken before the copy, because the keeper is given the old contents as well as the
    // new.
    const std::vector<std::uint8_t> before(object.record(), object.record() + object.layout.record_size);
    copy_fl_fields(object, selected_fields(object), object.record(), record.data());
    row_keeper::note_read(object.record(), before.size(), object.record(), before.data());
    copyout_fl(object, selected_fields(object));
}

void renew_in_fields(object_info& object, const std::vector<std::uint8_t>& record) {
    std::vector<std::uint8_t> now(object.record(), object.record() + object.layout.record_size);
    // Selected fields come from the given record, the others keep what the object's buffer holds
    // now.
    copy_fl_fields(object, selected_fields(object), now.data(), record.data());
    std::vector<std::uint8_t*> places;
    for (const object_field& field : object.layout.fields) {
        const std::uint8_t* const value = now.data() + field.offset;
        const auto size = static_cast<std::size_t>(field.width());
        places.clear();
        field_places(field.field, object.layout.link, places);
        for (std::uint8_t* const place : places) {
            // Only places that differ are reported and written, and the report comes while the
            // place still has its old value.
            if (std::memcmp(place, value, size) == 0) continue;
            row_keeper::note_read(place, size, value, nullptr, &object);
            std::memcpy(place, value, size);
        }
    }
}

record_place record_place_of(object_info& object) {
    // A record just inserted counts even while ob_no_current is set. Otherwise the null row_id
    // says that there is no place to return to.
    const bool has_one =
        object.o_fd >= 0 && ((object.o_flags & ob_was_insert) || !(object.o_flags & ob_no_current));
    return {.object = &object,
            .rowid = has_one ? object.rowid : row_id{},
            .index = object.o_index,
            .lock_state = object.lock_state,
            .selection = object.selection,
            .selected = object.selected,
            .used = object.count,
            .roll_backs = object.roll_backs,
            .changes = object.o_flags & ob_any_change};
}

bool return_to(const record_place& place, std::span<const std::uint8_t> seen, bool with_lock) {
    return is_still_at(place, with_lock) || read_again_at(place, seen, with_lock);
}

bool read_again_at(const record_place& place, std::span<const std::uint8_t> seen, bool with_lock) {
    object_info& object = *place.object;
    object.o_index = place.index;
    isrowid = place.rowid;
    // A lock is taken again only when the caller wants it and the record was locked when the place
    // was noted.
    const bool locks = with_lock && (place.lock_state & lock_record);
    const std::uint32_t lock = locks ? std::uint32_t{get_lock} : 0;
    if (set_rowid(object, 0, false) != 0) return false;
    object.o_flags &= ~ob_extracted;
    // The record is read into altrec, to be compared with what was seen before.
    if (reread(object, lock, altrec.data()) != 0) return false;
    object.selected = place.selected;
    object.selection = place.selection;
    // An empty `seen` skips the comparison, so any record that can be read at that place will do.
    if (seen.empty() || std::ranges::equal(seen, std::span(altrec).first(seen.size()))) return true;
    // With another key it no longer counts as the same record and is given up, even though its
    // row_id still exists.
    if (!same_key(object, 1, seen.data(), altrec.data())) {
        object.o_flags |= ob_at_start;
        return give_up_record(object, err_changed_by_another) == 0;
    }
    // Same key but other contents: the earlier bytes are kept, so that as_last_seen goes on
    // returning what was seen and not what somebody has stored since.
    object.known.assign(seen.begin(), seen.end());
    return true;
}

void forget_reads(const record_place& place) {
    object_info& object = *place.object;
    const io_counters &now = object.count, &before = place.used;
    // Any insert, update or delete since the place was noted leaves the flags alone. After mere
    // reads the change bits return to their earlier state and the other bits stay.
    if (now.inserts == before.inserts && now.updates == before.updates && now.deletes == before.deletes)
        object.o_flags = (object.o_flags & ~ob_any_change) | place.changes;
}

// A file server needn't be asked for what it has just sent.
static std::vector<std::uint8_t> as_last_seen(const sel_state& selection, sel_object& from,
                                              const record_place& place) {
    object_info& object = *place.object;
    // The cursor's copy serves only if nothing is known of the object yet, the selection has no
    // built sort, and the cursor's last record is the very one at this place.
    const bool is_read = object.known.empty() && !selection.has(sel_sort_built) &&
                         from.row_record == place.rowid && from.cursor.has_last_record();
    if (!is_read) return as_last_seen(object);
    return {from.cursor.record(), from.cursor.record() + object.layout.record_size};
}

row_stay::row_stay(sel_state& selection) : fields(sel_row_fields(&selection)) {
    for (sel_object* const each : selection.objects) {
        object_info& object = *each->info;
        const record_place place = record_place_of(object);
        // An object without a record is left out, so end() doesn't touch it.
        if (rowid_is_null(place.rowid)) continue;
        places.push_back({place, each, as_last_seen(selection, *each, place)});
    }
    if (!fields.fields.empty()) keeper.start(fields);
}

// The selection goes on from the place of a record that is gone by now.
void row_stay::end() {
    // The rereads below may set iserrno; the caller gets back the value from before them.
    const scoped_value<int> kept_iserrno(iserrno);
    keeper.put_back();
    for (auto& [place, from, seen] : places) {
        object_info& object = *place.object;
        if (is_still_at(place, true)) continue;
        std::uint8_t* const shown = seen.empty() ? from->cursor.record() : seen.data();
        // For a place with `selected` set the size is 0, so read_again_at makes no comparison;
        // `shown` still serves to position the file if the record can't be read.
        const auto size = static_cast<std::size_t>(place.selected ? 0 : object.layout.record_size);
        if (!return_to(place, {shown, size}, true)) pos_file(object, 0, shown);
        forget_reads(place);
    }
}
