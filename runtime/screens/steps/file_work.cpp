#include "runtime/screens/steps/file_work.h"

#include <algorithm>
#include <span>
#include <vector>

#include "dbaccess/record_layer.h"
#include "display/display.h"
#include "lib/site/settings.h"
#include "runtime/field_addressing.h"
#include "runtime/program/procedures.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/lists/paging.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/lists/screen_rows.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/steps/steps.h"
#include "runtime/statements/statements.h"

// An optimistic correction holds no lock: the update finds out whether somebody else has changed the record.
static bool is_optimistic(op_link object, int mode_flags) {
    constexpr int always_locked = 0x01;
    return _use_opt_locks && (mode_flags & mode_rec::correct) &&
           table_get(object, object_rec::o_filtype) == 'I' &&
           !(table_get(object, object_rec::o_indexed) & always_locked);
}

// As it was last read or written, with what others had changed by then; empty when there is none.
static std::vector<std::uint8_t> as_stored(object_info& object) {
    std::vector<std::uint8_t> record(object.layout.record_size);
    if (object_io(object, io_op::saved_copy, 0, record.data()) != 0) record.clear();
    return record;
}

std::vector<std::uint8_t> as_last_seen(object_info& object) {
    return object.known.empty() && object.o_fd >= 0 ? as_stored(object) : object.known;
}

void put_into_fields(object_info& object, const std::vector<std::uint8_t>& record) {
    copy_fl_fields(object, selected_fields(), object.record(), record.data());
    copyout_fl(object, selected_fields());
}

bool is_replaced(object_info& object, const std::vector<std::uint8_t>& before) {
    const std::vector<std::uint8_t> now = as_last_seen(object);
    return !before.empty() && !now.empty() && !same_key(object, 1, before.data(), now.data());
}

// What the user sees stays until he moves on: keys that he has typed ahead meet no other record.
static void leave_lost_record(op_link routine, object_info& object, const std::vector<std::uint8_t>& before) {
    if (!scr->selection) return;
    if (!before.empty()) put_into_fields(object, before);
    sel_lose_record(scr->selection);
    note_lost_row(routine);
}

static bool refuse_lost(int error) {
    message("%s (errno=%d)", text_of(runtime_text::cant_reread), error);
    iserrno = error;
    return false;
}

bool take_record(op_link routine, int mode_flags) {
    const op_link primary = table_get(routine, screen_rec::s_primary);
    object_info& object = object_at(primary);
    // Keys that were typed ahead must not correct or remove a record that has replaced the one shown.
    const std::vector<std::uint8_t> before = as_last_seen(object);
    const bool was_read = reread_row(routine, !is_optimistic(primary, mode_flags));
    if (was_read && !is_replaced(object, before)) return true;
    const int error = was_read ? err_changed_by_another : iserrno;
    unlock(object);  // of a record that was locked and then turned out to be the wrong one
    if (was_read || error == ISERR_NOT_FOUND) leave_lost_record(routine, object, before);
    return refuse_lost(error);
}

// The sections of a step read what they like, also through the screen's object. What is changed or removed is
// the record that the user sees, and a cancelled entry leads back to the one before, unless the program has
// led him to another one: then the fields hold that.
static void return_to_taken_record(object_info& object, int mode_flags, bool with_lock) {
    constexpr int changing = mode_rec::entry | mode_rec::correct | mode_rec::remove;
    const bool has_taken = (mode_flags & mode_rec::process) && (mode_flags & changing) &&
                           !(scr->flags & frame_stored) && begun_at.frame == scr &&
                           !rowid_is_null(begun_at.place.rowid) && begun_at.roll_backs == object.roll_backs;
    if (!has_taken || object.count == begun_at.place.used) return;
    const scoped_value<int> kept_iserrno(iserrno);
    const std::vector<std::uint8_t> read_since = as_last_seen(object);
    if (!read_since.empty() && same_key(object, 1, read_since.data(), object.record())) return;
    record_place place = begun_at.place;
    if (!with_lock) place.lock_state = 0;
    if (return_to(place)) object.known = begun_at.record;
}

void proc_unlock(op_link routine, int mode_flags, bool redisplay) {
    object_info* const object = primary_object(routine);
    if (!object) return;
    return_to_taken_record(*object, mode_flags, false);  // nobody waits for a lock to give it up
    if (has_all(mode_flags, mode_rec::correct | mode_rec::process)) {
        return_to_record_of_step(*object, record_fields::are_dropped);
        if (reread_row(routine, false) && redisplay) show_row(routine);
    } else if ((mode_flags & mode_rec::lock) || has_all(mode_flags, mode_rec::remove | mode_rec::process) ||
               object->lock_state != 0) {
        unlock(*object);
    }
}

// Nobody waits for the record while the user reads why the work failed.
static bool succeeded(int result, op_link object, runtime_text text) {
    if (result == 0) return true;
    const int error = iserrno;
    unlock(object_at(object));
    if (text == runtime_text::cant_update && error == err_changed_by_another)
        message_str(text_of(runtime_text::changed_by_another));
    else
        message("%s (%s)", text_of(text), err_desc(error));
    ackmsg();
    iserrno = error;
    return false;
}

// An optimistic correction leaves the fields that others have changed meanwhile as these have stored them.
static void show_changes_of_others(op_link routine, object_info& object) {
    const std::vector<std::uint8_t> stored = as_stored(object);
    if (stored.empty()) return;
    const std::vector<std::uint8_t> shown(object.record(), object.record() + stored.size());
    put_into_fields(object, stored);
    if (std::ranges::equal(shown, std::span(object.record(), shown.size()))) return;
    if (!object.known.empty()) std::ranges::copy(stored, object.known.begin());
    show_row(routine);
}

static bool correct_record(op_link routine, op_link object, int mode_flags) {
    object_info& info = object_at(object);
    if (!return_to_record_of_step(info, record_fields::count)) return refuse_lost(iserrno);
    // A program that was called has closed the file, and with it the lock.
    const bool was_locked = (info.lock_state & (lock_record | lock_file)) != 0;
    if (!succeeded(sel_update(object, selected_fields(), 0), object, runtime_text::cant_update)) return false;
    if (is_optimistic(object, mode_flags) || !was_locked) show_changes_of_others(routine, info);
    return true;
}

static int remove_record(op_link object) {
    return return_to_record_of_step(object_at(object), record_fields::are_dropped) ? sel_delete(object) : -1;
}

static bool change_record(op_link routine, op_link object, int mode_flags) {
    return_to_taken_record(object_at(object), mode_flags, true);
    const scoped_value by_the_screen(io_internal, 1);
    switch (mode_flags & (mode_rec::duplicate | input_modes | mode_rec::remove)) {
        case mode_rec::entry:
        case mode_rec::duplicate | mode_rec::correct:
            return succeeded(sel_insert(object), object, runtime_text::cant_insert);
        case mode_rec::correct:
        case mode_rec::correct | mode_rec::entry: return correct_record(routine, object, mode_flags);
        case mode_rec::remove: {
            const bool removed = succeeded(remove_record(object), object, runtime_text::cant_remove);
            if (!has_review(routine)) clr_data(routine, 1);
            return removed;
        }
        default: return true;
    }
}

// A program that itself inserts or deletes has its own idea of where the user is, as has one whose fields
// hold the record that it has read.
void return_to_stored_record(object_info& object, int mode_flags) {
    const record_place& place = begun_at.stored;
    if (place.object != &object || begun_at.frame != scr || begun_at.roll_backs != object.roll_backs ||
        object.count == place.used || object.count.inserts != place.used.inserts ||
        object.count.deletes != place.used.deletes)
        return;
    const scoped_value<int> kept_iserrno(iserrno);
    if (mode_flags & mode_rec::remove) {
        pos_file(object, 0, std::vector(begun_at.record).data());
        return;
    }
    const std::vector<std::uint8_t> read_since = as_last_seen(object);
    const bool is_led = !(object.o_flags & ob_no_current) && !read_since.empty() &&
                        same_key(object, 1, read_since.data(), object.record());
    if (!is_led && !rowid_is_null(place.rowid)) return_to(place);
}

bool proc_file(op_link routine, int mode_flags) {
    const op_link object = table_get(routine, screen_rec::s_primary);
    constexpr int changing = mode_rec::entry | mode_rec::correct | mode_rec::remove;
    if (object != 0 && (mode_flags & mode_rec::process)) {
        if (!change_record(routine, object, mode_flags)) return false;
        if (mode_flags & changing) begun_at.stored = record_place_of(object_at(object));
        begun_at.stored.lock_state = 0;
    }
    scr->flags |= frame_stored;
    if (!scr->mode) return true;
    const in_program_of program(*scr->mode);
    if (const op_link performed = table_get(scr->mode->mode, mode_rec::m_perform)) do_procedure(performed);
    return true;
}

// The key that orders the screen's records. The object's current one may be another: the program reads, too.
static int ordering_key(op_link routine, const object_info& object) {
    if (const int index = table_get(routine, screen_rec::s_index)) return index;
    const int selected = scr->selection ? scr->selection->objects.front()->index : 0;
    return selected > 0 ? selected : object.o_index;
}

void init_ob_rec(op_link routine, object_info& object) {
    const object_layout& layout = object.layout;
    std::vector<std::uint8_t> fresh(layout.record_size);
    for (const object_field& field : layout.fields) {
        if (field.type == column_type::alpha) std::fill_n(&fresh[field.offset], field.width(), ' ');
        if (field.type == column_type::boolean || field.type == column_type::zoned)
            std::fill_n(&fresh[field.offset], field.width(), '0');
    }
    if (object.o_index < 1) object.o_index = 1;
    const auto key = std::ranges::find(layout.keys, ordering_key(routine, object), &object_key::number);
    if (key != layout.keys.end())
        for (const object_key_part& part : key->parts) {
            const object_field& field = field_in(object, part.field);
            std::copy_n(object.record() + field.offset, field.width(), &fresh[field.offset]);
        }
    std::ranges::copy(fresh, object.record());
    copyout(object);
}
