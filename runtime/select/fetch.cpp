// Where a select's next row comes from, and where the select stands when there is none.
#include <utility>

#include "dbaccess/scroll_log.h"
#include "lib/program_hooks.h"
#include "runtime/select/engine.h"

// Gets a select's next row from its sort file, union, groups or join, and keeps the flags that
// tell where it stands. sel_fetch lets the scroll log answer first where there is one, and
// otherwise read_row picks the source. Moving to an end, or back in from beyond one, only sets
// sel_no_row_yet, which makes read_row start the source afresh through here.
void begin_reading(sel_state& select) {
    select.join_begun = false;
    select.next_group = sel_state::group_unread;
    // `branch` is already null when sel_finish runs, so the select never points to one that is
    // ending.
    sel_finish(std::exchange(select.branch, nullptr));
    curr_sh = &select;
}

int unsorted_fetch(sel_state& select, bool forwards) {
    if (select.has(sel_union)) return union_fetch(select, forwards);
    return select.has(sel_grouped) ? group_fetch(select, forwards, join_fetch) : join_fetch(select, forwards);
}

static void go_to_end(sel_state& select, bool first) {
    select.flags = (select.flags & ~(sel_before_first | sel_past_end | sel_key_start)) | sel_no_row_yet;
    reset_scroll_log(select.scroll, false);
    select.rewritten = {};
    if (select.has(sel_sort_built)) select.sorted.position(first ? mode_first : mode_last, select.row);
}

// From beyond one end the only way leads back in.
static bool can_go_on(sel_state& select, bool forwards) {
    if (!select.has(sel_before_first | sel_past_end)) return true;
    if (select.scroll) return false;
    // After a forward read has hit the end, another one fails again, while a backward one passes
    // and begins anew. A key start lets either through.
    if (!select.has(sel_key_start) && select.has(forwards ? sel_past_end : sel_before_first)) return false;
    select.flags = (select.flags & ~(sel_before_first | sel_past_end)) | sel_no_row_yet;
    return true;
}

static int read_row(sel_state& select, bool forwards) {
    if (!can_go_on(select, forwards)) return io_fail(ISERR_END);
    if (select.has(sel_no_row_yet | sel_key_start)) begin_reading(select);
    const int result =
        select.has(sel_sort_built) ? sort_fetch(select, forwards) : unsorted_fetch(select, forwards);
    // Both hold for a single read, whether it brought a row or not.
    select.flags &= ~(sel_key_start | sel_inexact);
    if (result == 0) {
        // A failed first read leaves this flag set, so the next read that is let through begins
        // again.
        select.flags &= ~sel_no_row_yet;
        if (select.scroll) log_row(select);
    } else if (iserrno == ISERR_END) {
        select.flags |= forwards ? sel_past_end : sel_before_first;
    } else {
        select.flags |= sel_position_lost;
    }
    return result;
}

int sel_fetch(sel_state* select, sel_direction direction) {
    const bool forwards = direction == sel_next || direction == sel_first;
    iserrno = 0;
    curr_sh = select;
    select->flags &= ~sel_position_lost;
    if (direction == sel_first || direction == sel_last) {
        go_to_end(*select, forwards);
        return read_row(*select, forwards);
    }
    // True for a forward step with sel_reverse and for a backward step without it.
    if (forwards == select->has(sel_reverse)) select->flags &= ~(sel_key_start | sel_inexact);
    // A result above 0 means that the log has no answer, and the row is read.
    if (select->scroll && !select->has(sel_key_start))
        if (const int logged = get_scroll_sel(*select, forwards); logged <= 0) return logged;
    return read_row(*select, forwards);
}

void sel_report_failure(sel_state* select) {
    const int error = iserrno;
    sel_hooks.serve_signals();  // the wait for a lock also ends when the run is told to
    iserrno = error;
    ioerror("GET NEXT (SELECT)", select->failed, -1);
}

void sel_flag_nocurr(sel_state* select) {
    for (sel_object* const object : select->objects) object->info->o_flags |= ob_extracted;
}

void sel_flag_curr(sel_state* select) {
    for (sel_object* const object : select->objects) object->info->o_flags &= ~ob_extracted;
}
