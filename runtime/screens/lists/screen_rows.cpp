#include "runtime/screens/lists/screen_rows.h"

#include <cstring>

#include "dbaccess/record_layer.h"
#include "runtime/screens/lists/row_progress.h"
#include "runtime/screens/lists/user_filters.h"
#include "runtime/screens/screen_state.h"

bool has_current_row(op_link routine) {
    if (scr->selection) return sel_status(scr->selection) == sel_on_row;
    const object_info* const object = primary_object(routine);
    return !object || !(object->o_flags & ob_no_current);
}

bool reread_row(op_link routine, bool lock) {
    return sel_reread(table_get(routine, screen_rec::s_primary), scr->selection, lock, true) == 0;
}

bool current_row_into_fields(op_link routine) {
    if (scr->selection->has(sel_rowid_mode) && primary_object(routine)) return reread_row(routine, false);
    sel_mv_fields(scr->selection);
    return true;
}

op_link selected_fields() {
    return scr->selection && !scr->selection->objects.empty() ? scr->selection->objects.front()->field_list
                                                              : 0;
}

static bool fetch_into_fields(sel_direction direction) {
    if (sel_fetch(scr->selection, direction) != 0) return false;
    sel_mv_fields(scr->selection);
    return true;
}

static void abandon_filters() {
    scr->grid->filters.clear();
    message(
        "NOTE: Ignoring all existing column filters!\nExit the data grid or change views to reactivate "
        "filters.");
    scr->flags |= frame_filter_abandoned;
}

// A filter of the user's may keep out most of a large file, so he may give up waiting for the next row.
static bool fetch_with_progress(sel_direction direction) {
    row_progress progress(row_progress::filtering);
    bool found = false, cancelled = false;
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
    if (scr->grid && !scr->grid->filters.empty() && !(scr->flags & frame_exporting))
        return fetch_with_progress(direction);
    while (fetch_into_fields(direction))
        if (scr_user_filter()) return true;
    return false;
}

// --- while the program uses the objects

record_place record_place_of(object_info& object) {
    const bool has_one =
        object.o_fd >= 0 && ((object.o_flags & ob_was_insert) || !(object.o_flags & ob_no_current));
    return {.object = &object,
            .rowid = has_one ? object.rowid : row_id{},
            .index = object.o_index,
            .lock_state = object.lock_state,
            .selection = object.selection,
            .selected = object.selected,
            .used = object.count};
}

bool return_to(const record_place& place) {
    object_info& object = *place.object;
    if (object.count == place.used) return true;
    object.o_index = place.index;
    isrowid = place.rowid;
    const std::uint32_t lock = place.lock_state & lock_record ? std::uint32_t{get_lock} : 0;
    if (set_rowid(object, 0, false) != 0) return false;
    object.o_flags &= ~ob_extracted;
    if (reread(object, lock, altrec.data()) != 0) return false;
    object.selected = place.selected;
    object.selection = place.selection;
    return true;
}

static bool has_changed(const io_counters& now, const io_counters& before) {
    return now.inserts != before.inserts || now.updates != before.updates || now.deletes != before.deletes;
}

row_stay::row_stay(sel_state& selection) : fields(sel_row_fields(&selection)) {
    for (sel_object* const each : selection.objects) {
        object_info& object = *each->info;
        const record_place place = record_place_of(object);
        if (!rowid_is_null(place.rowid)) places.push_back({place, each, object.o_flags & ob_any_change});
    }
    if (!fields.fields.empty()) keeper.start(fields);
}

// The selection goes on from the place of a record that is gone by now. Where somebody else has changed it
// meanwhile, a change by the user is compared with what he sees. What was only read changes no list.
void row_stay::end() {
    const scoped_value<int> kept_iserrno(iserrno);
    keeper.put_back();
    for (const auto& [place, from, changes] : places) {
        object_info& object = *place.object;
        if (object.count == place.used) continue;
        const std::uint8_t* const shown = from->cursor.record();
        const std::size_t size = object.layout.record_size;
        if (!return_to(place))
            pos_file(object, 0, from->cursor.record());
        else if (!place.selected && same_key(object, 1, shown, altrec.data()) &&
                 std::memcmp(shown, altrec.data(), size) != 0)
            object.known.assign(shown, shown + size);
        if (!has_changed(object.count, place.used))
            object.o_flags = (object.o_flags & ~ob_any_change) | changes;
    }
}
