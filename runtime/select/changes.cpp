// INSERT, UPDATE and DELETE under a select. An unsorted select reads the file as it is; a screen's sort file
// and scroll log must be told. When that fails, the change of the record stands all the same.
#include <algorithm>

#include "dbaccess/record_layer.h"
#include "dbaccess/scroll_log.h"
#include "display/display.h"
#include "lib/scoped_value.h"
#include "runtime/select/engine.h"

// The running screen's select, if it reads the object.
static sel_state* select_over(const object_info& object) {
    sel_state* const select = sel_hooks.screen_select();
    return select && std::ranges::count(select->objects, &object, &sel_object::info) > 0 ? select : nullptr;
}

static bool sorts_records(const sel_state* select) {
    return select && select->has(sel_rowid_mode) && select->has(sel_sort_built);
}

// Whether the sort file's current row is that of the object's current record.
static bool stands_on_record(const sel_state* select, const object_info& object) {
    return sorts_records(select) && object.selection == select->owner && sel_rowid(select) == object.rowid;
}

static sel_object* reader_of(const sel_state& select, const object_info& object) {
    const auto found = std::ranges::find(select.objects, &object, &sel_object::info);
    return found == select.objects.end() ? nullptr : *found;
}

// Whether a select has left the object on another record than the one in its row: it has read ahead for a
// group or a sort, or the row has empty values in place of a record that didn't qualify.
static bool stands_elsewhere(const object_info& object) {
    const sel_state* const select = select_of_owner(object.selection);
    const sel_object* const reader = select ? reader_of(*select, object) : nullptr;
    if (!reader) return false;
    return reader->is_null || select->has(sel_grouped) ||
           (select->has(sel_sort_built) && select->objects.size() > 1);
}

// A loop that changes the key that it reads along would meet the record again, perhaps without end.
static void note_new_place(object_info& object, const std::uint8_t* record) {
    for (running_loop* loop = object.loop; loop; loop = loop->outer) {
        const sel_state* const select = select_of_owner(loop->selection);
        sel_object* const reader = select ? reader_of(*select, object) : nullptr;
        if (!reader || select->has(sel_sort_built)) continue;
        if (rowid_is_null(object.rowid) && get_rowid(object) != 0) return;
        // A select that groups has read another record since.
        if (stands_on_row(object, *loop) && (select->has(sel_grouped) || !reader->cursor.has_key_of(record)))
            note_done(object, *loop, record);
    }
}

// The record that was written: the program's fields hold other values where it has read or written only some
// of them.
static const std::uint8_t* written_record(object_info& object, std::uint32_t fields) {
    const bool in_part = object.loop && (object.selected || fields != 0);
    const scoped_value<int> kept_iserrno(iserrno);  // files without keys don't tell
    const bool is_known = in_part && object_io(object, io_op::saved_copy, 0, altrec.data()) == 0;
    return is_known ? altrec.data() : object.record();
}

static void add_sorted_row(sel_state& select) {
    if (select.sorted.write(select.row) != 0) {
        message("WARNING: Error %d inserting record into sort file", iserrno);
        sel_hooks.request_re_sort(true);
    } else {
        select.inserted[sel_rowid(&select)] = isrowid;
    }
}

int sel_insert(std::uint32_t link) {
    object_info& object = db_current->object(link);
    leave_loop(object);
    const int result = insert(object, 0);
    note_loop_insert(object, result >= 0);
    if (!has_no_record(object)) object.o_flags &= ~ob_extracted;  // the new one is current
    if (result < 0) return result;
    sel_state* const select = select_over(object);
    if (!select) return 0;
    if (select->has(sel_before_first | sel_past_end) && select->objects.size() > 1)
        select->flags |= sel_no_row_yet;
    select->flags &= ~(sel_before_first | sel_past_end);
    if (!sorts_records(select)) return 0;
    copy_fl_fields(object, 0, first_object(*select).cursor.record(), object.record());
    if (sel_re_validate(select, true))
        add_sorted_row(*select);
    else
        object.selection = 0;
    iserrno = 0;
    return 0;
}

// Where records are known by their first key, the logged ones are lost when that changes.
static void note_new_key(object_info& object) {
    constexpr std::uint32_t logged_by_key = ob_in_select | ob_all_keys;
    if ((object.o_flags & (logged_by_key | ob_scroll_stale)) != logged_by_key) return;
    const field_choice* const selected = object.selected;
    if (get_rec_buf(object, altrec.data()) == 0 && !same_key(object, 1, altrec.data(), object.record()))
        object.o_flags |= ob_scroll_stale;
    object.selected = selected;
}

static void remove_sorted_row(sel_state& select) {
    select.flags |= sel_position_lost;
    if (select.sorted.remove_row() != 0 && !(iserrno == ISERR_NO_CURRENT && sel_hooks.re_sort_requested()))
        message("WARNING: Error %d deleting record from sort file", iserrno);
    std::fill_n(select.row, rowid_length, 0);
}

static void rewrite_sorted_row(sel_state& select) {
    if (select.sorted.rewrite(select.row) != 0)
        message("WARNING: Error %d updating record in sort file", iserrno);
    select.rewritten = select.sort_rowid;
}

// A screen of DIFFERENT values brings a part of each record. Unless the program has read it itself, or a mode
// has locked it, the other fields hold another record's values.
static bool holds_other_values(object_info& object) {
    const sel_state* const select = select_of_owner(object.selection);
    if (!select || !select->has(sel_of_screen) || !select->has(sel_distinct)) return false;
    if (object.lock_state & lock_record) return false;
    const sel_object* const reader = reader_of(*select, object);
    if (reader && reader->cursor.was_last_to_read()) return true;  // its key may be all that the list shows
    return object_io(object, io_op::saved_copy, 0, altrec.data()) == 0 &&
           !is_same_record(object, altrec.data(), object.record());
}

// A list shows the row at its new place as soon as the step is over: Down leads on from there.
static bool is_ordered_as(const sel_state& select, const std::vector<std::uint8_t>& row) {
    return std::ranges::all_of(select.order, [&](const sel_item* item) {
        return std::equal(&row[item->place], &row[item->place] + item->field.width(),
                          select.row + item->place);
    });
}

int sel_update(std::uint32_t link, std::uint32_t fields, std::uint32_t options) {
    object_info& object = db_current->object(link);
    if (stands_elsewhere(object)) return io_fail(ISERR_NO_CURRENT);
    if (fields == 0 && holds_other_values(object)) return io_fail(err_not_selected);
    note_new_key(object);
    if (const int result = update(object, options, nullptr, fields); result < 0) return result;
    const std::uint8_t* const record = written_record(object, fields);
    note_loop_update(object, record);
    note_new_place(object, record);
    sel_state* const select = select_over(object);
    if (!stands_on_record(select, object)) return 0;
    const std::vector<std::uint8_t> before = select->joined_row;
    copy_fl_fields(object, fields, first_object(*select).cursor.record(), object.record());
    if (sel_re_validate(select, false)) {
        rewrite_sorted_row(*select);
        if (!is_ordered_as(*select, before)) object.o_flags |= ob_moved;
    } else {
        remove_sorted_row(*select);
    }
    object.o_flags &= ~ob_scroll_stale;
    iserrno = 0;
    return 0;
}

bool sel_may_have_moved(const sel_state* select) {
    const sel_object& first = first_object(*select);
    return select->has(sel_sort_built) || !first.cursor.has_key_of(first.info->record());
}

void sel_lose_record(sel_state* select) {
    if (!select) return;
    select->flags |= sel_position_lost;
    if (select->scroll && select->has(sel_rowid_mode)) log_row_as_gone(*select);
}

int sel_delete(std::uint32_t link) {
    object_info& object = db_current->object(link);
    if (stands_elsewhere(object)) return io_fail(ISERR_NO_CURRENT);
    sel_state* const select = select_over(object);
    const bool is_sorted_row = stands_on_record(select, object);
    if (const int result = delete_rec(object); result < 0) return result;
    note_loop_delete(object);
    sel_lose_record(select);
    if (is_sorted_row) remove_sorted_row(*select);
    iserrno = 0;
    return 0;
}

bool sel_return_undone(std::uint32_t link, sel_state* select) {
    const row_id changed = sel_rowid(select);
    if (sel_reread(link, select, false, true) != 0) return false;
    if (!sorts_records(select)) return true;
    if (rowid_is_null(changed))
        add_sorted_row(*select);
    else if (changed == sel_rowid(select))
        rewrite_sorted_row(*select);
    return true;
}

int sel_ask_re_sort() {
    sel_hooks.request_re_sort(false);
    sel_hooks.pos_at_start();
    return 1;
}
