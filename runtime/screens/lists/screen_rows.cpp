#include "runtime/screens/lists/screen_rows.h"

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
