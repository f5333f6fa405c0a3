#include "runtime/screens/steps/file_work.h"

#include <algorithm>
#include <span>
#include <vector>

#include "dbaccess/record_layer.h"
#include "display/display.h"
#include "lib/site/settings.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/program/procedures.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/entry/accept_desc.h"
#include "runtime/screens/lists/paging.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/lists/screen_rows.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/steps/step_record.h"
#include "runtime/screens/steps/steps.h"
#include "runtime/statements/statements.h"

// An optimistic correction holds no lock: the update finds out whether somebody else has changed the record.
static bool is_optimistic(op_link object, int mode_flags) {
    constexpr int always_locked = 0x01;
    return _use_opt_locks && (mode_flags & mode_rec::correct) &&
           table_get(object, object_rec::o_filtype) == 'I' &&
           !(table_get(object, object_rec::o_indexed) & always_locked);
}

bool is_replaced(object_info& object, const std::vector<std::uint8_t>& before) {
    const std::vector<std::uint8_t> now = as_last_seen(object);
    return !before.empty() && !now.empty() && !same_key(object, 1, before.data(), now.data());
}

// What the user sees stays until he moves on: keys that he has typed ahead meet no other record.
static void leave_lost_record(op_link routine, object_info& object, const std::vector<std::uint8_t>& before,
                              bool redisplay) {
    if (!scr->selection) return;
    if (!before.empty()) put_into_fields(object, before);
    if (redisplay) show_detail(routine);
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
    const bool takes = takes_record(mode_flags);
    const bool was_read =
        takes ? reread_row(routine, !is_optimistic(primary, mode_flags)) : read_shown_again(*running_step);
    if (was_read && !is_replaced(object, before)) {
        // The mode's routine may store the record, of which a list of DIFFERENT values has shown a part.
        if (mode_flags & mode_rec::lock)
            if (const auto record = as_last_seen(object); !record.empty()) put_into_fields(object, record);
        return true;
    }
    const int error = was_read ? err_changed_by_another : iserrno;
    if (takes) unlock(object);  // a record that was locked and then turned out to be the wrong one
    if (error == err_changed_by_another || error == ISERR_NOT_FOUND)
        leave_lost_record(routine, object, before, false);
    return refuse_lost(error);
}

static bool lacks_needed_record() {
    const std::vector<row_record> records = sel_row_records(scr->selection);
    return std::ranges::any_of(scr->selection->objects, [&](const sel_object* object) {
        const auto record = std::ranges::find(records, object->info, &row_record::object);
        return object->group <= 1 && rowid_is_null(record->rowid);
    });
}

bool take_joined_row(op_link routine, int mode_flags) {
    if (!scr->selection) return true;
    const bool is_row = current_row_into_fields(routine);  // without what a mode has only assigned there
    if (has_lost_shown_record()) return refuse_lost(ISERR_NOT_FOUND);
    keep_fields(*running_step);
    give_back_reads(*running_step);  // also what somebody has entered meanwhile where the row lacked it
    if (!is_row && (mode_flags & mode_rec::lock) && lacks_needed_record())
        return refuse_lost(ISERR_NOT_FOUND);
    if (std::ranges::any_of(running_step->joined, &joined_record::is_gone))
        return refuse_lost(ISERR_NOT_FOUND);
    if (shows_old_row()) show_row(routine);
    return true;
}

void proc_unlock(op_link routine, int mode_flags, bool redisplay) {
    object_info* const object = primary_object(routine);
    if (!object) return;
    step_record* const step = step_about(*object);
    if (step && !(scr->flags & frame_stored)) count_entered_as_read(*step);
    if (step) return_to_own_record(*step, false);  // nobody waits for a lock to give it up
    if (has_all(mode_flags, mode_rec::correct | mode_rec::process)) {
        if (reread_row(routine, false)) {
            if (step) forget_entered(*step);
            if (redisplay) show_row(routine);
        } else if (is_absent_record() && step && !(scr->flags & frame_stored)) {
            leave_lost_record(routine, *object, step->own.values, redisplay);
        }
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

// A correction leaves the fields that others have changed meanwhile as these have stored them: it was
// optimistic, or has lost its lock to a program that it has called, or the program itself has changed the
// record through another object.
static void show_changes_of_others(op_link routine, object_info& object) {
    const std::vector<std::uint8_t> stored = as_stored(object);
    if (stored.empty()) return;
    const std::vector<std::uint8_t> shown(object.record(), object.record() + stored.size());
    renew_in_fields(object, stored);
    if (std::ranges::equal(shown, std::span(object.record(), shown.size()))) return;
    if (!object.known.empty()) std::ranges::copy(stored, object.known.begin());
    show_row(routine);
}

// The fields may hold another record, which a list of the same file has offered: that isn't to be changed.
static bool correct_record(op_link routine, op_link object) {
    object_info& info = object_at(object);
    if (is_led_away(*running_step)) return refuse_lost(err_changed_by_another);
    if (!return_to_own_record(*running_step, true)) return refuse_lost(iserrno);
    if (!succeeded(sel_update(object, selected_fields(info), 0), object, runtime_text::cant_update))
        return false;
    count_entered_as_read(*running_step);
    note_changed_fields(info, running_step->own.values, image_of_fields(info).values);
    note_stored_values(info, selected_fields(info));
    if (!info.known.empty()) show_changes_of_others(routine, info);
    return true;
}

// Nobody has seen what others have stored there while there was no lock.
static bool is_as_known(object_info& object) {
    const std::vector<std::uint8_t> stored = as_stored(object);
    return object.known.empty() || stored.empty() ||
           std::equal(stored.begin(), stored.end(), object.known.begin());
}

static bool remove_record(op_link routine, op_link object) {
    object_info& info = object_at(object);
    int result = -1;
    if (return_to_own_record(*running_step, true))
        result = is_as_known(info) ? sel_delete(object) : give_up_record(info, err_changed_by_another);
    const bool removed = succeeded(result, object, runtime_text::cant_remove);
    if (has_review(routine)) return removed;
    const scoped_value<int> kept_iserrno(iserrno);
    if (!removed && reread_row(routine, false))
        show_row(routine);
    else
        clr_data(routine, 1);
    return removed;
}

// What the user has gone back to is stored again where it stands, though he enters it as a new record.
static int store_again(op_link link) {
    const int error = iserrno;
    object_info& object = object_at(link);
    std::vector<seen_record>& before = running_step->outer->pages.to_come_again;
    const auto same = std::ranges::find_if(before, [&](const seen_record& stored) {
        return stored.place.object == &object && !stored.values.empty() &&
               is_same_record(object, stored.values.data(), object.record());
    });
    if (same == before.end()) return io_fail(error);
    const seen_record stored = *same;
    before.erase(same);
    return return_to(stored.place, stored.values, false) ? sel_update(link, 0, 0) : io_fail(error);
}

static int insert_record(op_link link) {
    note_given_to_other(object_at(link));
    if (sel_insert(link) == 0) return 0;
    return iserrno == ISERR_DUPLICATE && is_page_of(running_step->outer) ? store_again(link) : -1;
}

static bool change_record(op_link routine, op_link object, int mode_flags) {
    const scoped_value by_the_screen(io_internal, 1);
    switch (mode_flags & (mode_rec::duplicate | input_modes | mode_rec::remove)) {
        case mode_rec::entry:
        case mode_rec::duplicate | mode_rec::correct:
            return succeeded(insert_record(object), object, runtime_text::cant_insert);
        case mode_rec::correct:
        case mode_rec::correct | mode_rec::entry: return correct_record(routine, object);
        case mode_rec::remove: return remove_record(routine, object);
        default: return true;
    }
}

// The routine works on the screen's record, whatever the DETAIL has read to show it. Other files that the
// routine reads may have a field of that record, too. Joined records the sections may read for each other.
static void run_performed() {
    step_record* const step = running_step && running_step->frame == scr ? running_step : nullptr;
    const auto give_back = [&] {
        if (step && step->own.place.object) give_back_reads(*step, true);
    };
    if (step) {
        if (!is_led_to_row(*step)) return_to_own_record(*step, true);
        const bool is_typed = (scr->mode->flags & mode_rec::correct) != 0;  // and stored now
        is_typed ? keep_fields(*step) : give_back();
    }
    const in_program_of program(*scr->mode);
    bool outside = false;
    const scoped_value performs(step ? step->performs : outside, true);
    if (const op_link performed = table_get(scr->mode->mode, mode_rec::m_perform)) do_procedure(performed);
    give_back();
}

void perform_mode() {
    step_record* const first_page = running_step ? running_step->outer : nullptr;
    if (is_page_of(first_page) && !(first_page->frame->flags & frame_stored))
        first_page->owes_mode = true;
    else if (scr->mode && !(is_page_of(first_page) && first_page->performs))
        run_performed();
}

bool proc_file(op_link routine, int mode_flags) {
    const op_link object = table_get(routine, screen_rec::s_primary);
    if (object != 0 && (mode_flags & mode_rec::process)) {
        if (!change_record(routine, object, mode_flags)) return false;
        note_stored_record(object_at(object), mode_flags);
        if (only_enters(mode_flags) && is_page_of(running_step->outer))
            running_step->outer->pages.stored.push_back(running_step->own);
    } else if (object != 0 && only_enters(mode_flags)) {
        count_entered_as_read(*running_step);  // the program's own INSERT follows
    }
    scr->flags |= frame_stored;
    if (scr->before_entry) scr->before_entry->was_without_row = false;
    perform_mode();
    return true;
}

// The key that orders the screen's records. The object's current one may be another: the program reads, too.
static int ordering_key(op_link routine, const object_info& object) {
    if (const int index = table_get(routine, screen_rec::s_index)) return index;
    const int selected = scr->selection ? scr->selection->objects.front()->index : 0;
    return selected > 0 ? selected : object.o_index;
}

// The screen's rows all have the same value there, whatever the program's field holds by now. False for
// others.
static bool store_only_value(const sel_state* select, const object_field& field, std::uint8_t* place) {
    if (!select) return false;
    const auto is_fixed = [&](const sel_item& item) {
        return item.object && item.field.field == field.field && item.has(sel_item_rec::one_equality) &&
               !item.ranges.empty() && !item.ranges.front().empty();
    };
    const auto found = std::ranges::find_if(select->items, is_fixed);
    if (found == select->items.end()) return false;
    const plain_value& only = found->ranges.front().front().value;
    const checked_value value{only.numeric, only.number, std::string(only.text)};
    value.push();
    store(place, field.desc, field.type);
    return true;
}

void init_ob_rec(op_link routine, object_info& object) {
    const object_layout& layout = object.layout;
    std::vector<std::uint8_t> fresh(layout.record_size);
    for (const object_field& field : layout.fields)
        set_null_val(&fresh[field.offset], field.desc, field.type, field.occurs);
    if (object.o_index < 1) object.o_index = 1;
    const auto key = std::ranges::find(layout.keys, ordering_key(routine, object), &object_key::number);
    if (key != layout.keys.end())
        for (const object_key_part& part : key->parts) {
            const object_field& field = field_in(object, part.field);
            if (!store_only_value(scr->selection, field, &fresh[field.offset]))
                std::copy_n(object.record() + field.offset, field.width(), &fresh[field.offset]);
        }
    std::ranges::copy(fresh, object.record());
    copyout(object);
}
