/*
 * Keeps a screen's step on its record while the program's statements read and store others. A step
 * begins with an image of its object in step.own; keep_fields then also images the whole row, and
 * give_back_reads does nothing before that. Behind the statements, follow_program first gives back
 * what was read and then decides whether the user stays or is led to another record. The decisions
 * compare rowids, counters of updates, deletes and roll-backs, and the bytes in the fields, so an
 * image and its place have to be renewed together. Steps form a chain from running_step through
 * `outer`, and stores are noted in the whole chain. Rereads put the record into the shared buffer
 * altrec, from which it must be taken before the next read.
 */
#include "runtime/screens/steps/step_record.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "dbaccess/record_layer.h"
#include "lib/scoped_value.h"
#include "runtime/field_addressing.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/steps/steps.h"

// An object without a current record still has the number of the last one: the user is at its place.
seen_record seen_now(object_info& object) {
    if (rowid_is_null(object.rowid) && object.o_fd >= 0 && !has_no_record(object)) get_rowid(object);
    seen_record seen{
        .place = record_place_of(object), .values = as_last_seen(object), .notes = row_keeper::notes()};
    seen.place.rowid = object.rowid;
    return seen;
}

step_record* step_about(const object_info& object) {
    // The frame is compared as well, since a called screen can use the same object while the
    // caller's step is still the running one.
    const bool is_its_own =
        running_step && running_step->frame == scr && running_step->own.place.object == &object;
    return is_its_own ? running_step : nullptr;
}

bool is_page_of(const step_record* step) {
    return step && step->page_call && scr->caller && step->frame == &frame_with_mode(*scr->caller);
}

void note_start_of_step(step_record& step, object_info& object) {
    step.begun = step.own = seen_now(object);
    step.left.assign(object.record(), object.record() + object.layout.record_size);
    // The old image has to go first, because note_found_fields fills only an empty one.
    step.found = {};
    note_found_fields(step);
}

void note_found_fields(step_record& step) {
    const object_info* const object = step.own.place.object;
    if (object && (step.mode_flags & input_modes) && step.found.values.empty() && row_keeper::is_needed())
        step.found = image_of_fields(*object);
}

void note_left_fields() {
    step_record* const step = running_step;
    if (!step || step->frame != scr || !step->own.place.object) return;
    const std::uint8_t* const fields = step->own.place.object->record();
    // The size is the one set by note_start_of_step; a step that has no image yet copies nothing.
    std::copy_n(fields, step->left.size(), step->left.begin());
}

static void expect_again(stored_pages& pages) {
    // Pages are appended, so their order stays: A B waiting and C stored give A B C. The clear is
    // needed because moving leaves emptied elements behind.
    std::ranges::move(pages.stored, std::back_inserter(pages.to_come_again));
    pages.stored.clear();
}

void note_way_back() {
    if (running_step && running_step->frame == scr) expect_again(running_step->pages);
}

void take_refused_pages(step_record& step) {
    // The exchange empties last_step, so the refused pages go to one step and aren't met again by
    // a later one.
    step.pages.to_come_again = std::exchange(last_step.refused_pages, {});
}

void note_refused_pages(step_record& step) {
    expect_again(step.pages);
    last_step.refused_pages = std::move(step.pages.to_come_again);
}

void note_shown_record(object_info& object) {
    step_record* const step = step_about(object);
    if (!step) return;
    step->own = seen_now(object);
    // A row that is already being kept must be imaged anew, or the next give_back_reads would
    // bring back the record shown before.
    if (!step->row.fields.empty()) keep_fields(*step);
}

static void note_given(const given_to& other) {
    if (other.object->layout.flags & object_rec::no_joins) return;
    // The steps of the calling screens are told, too, as their rows can hold fields of the same
    // program. The same object with another count of roll-backs is an entry of its own.
    for (step_record* step = running_step; step; step = step->outer)
        if (std::ranges::count(step->others, other) == 0) step->others.push_back(other);
}

void note_given_to_other(const object_info& object) {
    // Without a count of roll-backs the entry differs from any count of the object, so
    // take_back_given applies it whether or not something is rolled back.
    note_given({&object});
}

void note_stored_values(object_info& object, op_link fields) {
    // Within a transaction the present count is noted. If it is 2 now and still 2 behind the step,
    // the change stands and the entry is passed over; at 3 it was rolled back and the fields are
    // taken back.
    if (object.o_flags & ob_in_trans) note_given({&object, object.roll_backs});
    for (step_record* step = running_step; step; step = step->outer)
        for (joined_record& joined : step->joined) {
            const seen_record& seen = joined.seen;
            const object_info& own = *seen.place.object;
            // Another object counts as well when it belongs to the same program and the same file,
            // as a change through it concerns the same fields of the row.
            const bool shares_fields = &own == &object || (own.program == object.program &&
                                                           !(object.layout.flags & object_rec::no_joins) &&
                                                           file_identity(own) == file_identity(object));
            if (!shares_fields || seen.values.empty() || seen.place.rowid != record_place_of(object).rowid)
                continue;
            // The image starts from the values seen and then takes the stored fields, so several
            // partial changes add up in it.
            if (joined.stored.empty()) joined.stored = seen.values;
            copy_fl_fields(object, fields, joined.stored.data(), object.record());
        }
}

void note_move_in_list(object_info& object) {
    object.o_flags |= ob_moved;
    // The step's copy of the place is marked as well, since the object's own flags no longer tell
    // about this record once another one is read.
    if (step_record* const step = step_about(object)) step->own.place.changes |= ob_moved;
}

void count_entered_as_read(step_record& step) {
    // The exchange makes this happen once for an image, and leaves `found` empty so that
    // note_found_fields can take the next one.
    if (!step.found.values.empty()) count_as_read(*step.own.place.object, std::exchange(step.found, {}));
}

void note_stored_record(object_info& object, int mode_flags) {
    step_record* const step = step_about(object);
    if (!step) return;
    const bool is_removed = mode_flags & mode_rec::remove;
    // This comes before step->own is moved from, because it still needs the object in there.
    count_entered_as_read(*step);
    const seen_record before = std::move(step->own);
    step->own = seen_now(object);
    // A removed record can't be read again, so its old values are kept both in the object and in
    // the step. stand_at_place_of can then find the spot in the key.
    if (is_removed) object.known = step->own.values = before.values;  // its place
}

// The first key tells which of two records the fields hold, unless both have the same.
static bool is_nearer(const object_info& object, const std::vector<std::uint8_t>& read,
                      const std::vector<std::uint8_t>& own) {
    const std::uint8_t* const now = object.record();
    // With different keys, the key in the fields decides alone. With equal keys, or no own values,
    // the first part or the count below has to tell.
    if (own.empty() || !same_key(object, 1, own.data(), read.data()))
        return same_key(object, 1, read.data(), now);
    int balance = 0;
    for (const object_field& field : object.layout.fields) {
        const auto is_as_in = [&](const std::vector<std::uint8_t>& record) {
            return std::equal(now + field.offset, now + field.offset + field.width(),
                              record.data() + field.offset);
        };
        // A field that matches both records or neither adds 0. If two fields match just the record
        // read and one just the step's own, the balance is 1 and the read one is nearer; one
        // against one gives 0, and the user stays.
        balance += is_as_in(read) - is_as_in(own);
    }
    return balance > 0;
}

// Behind a roll-back the way back is `return_after_roll_back`'s.
static bool is_undone(const record_place& own) {
    return own.roll_backs != own.object->roll_backs;
}
static bool is_unused_or_undone(const record_place& own) {
    return !is_used_since(own) || is_undone(own);
}

bool is_led_away(const step_record& step) {
    const record_place& own = step.own.place;
    // A roll-back is excluded here, so behind one the object's different position doesn't count as
    // the program leading the user away.
    if (!own.object || is_unused_or_undone(own)) return false;
    const row_id read = record_place_of(*own.object).rowid;
    if (rowid_is_null(read) || read == own.rowid) return false;
    const std::vector<std::uint8_t> values = as_last_seen(*own.object);
    return !values.empty() && is_nearer(*own.object, values, step.own.values);
}

bool is_led_to_row(const step_record& step) {
    if (!is_led_away(step)) return false;
    object_info& object = *step.own.place.object;
    // The rows are asked only when this object is the first of the screen's selection; without a
    // selection, or with another object in front, being led away is enough.
    return !scr->selection || scr->selection->objects.front()->info != &object ||
           sel_has_record(scr->selection, as_last_seen(object));
}

// Where the record was. The values tell that to the next step, too, which may read the same other record as
// this one.
static void stand_at_place_of(const seen_record& seen) {
    object_info& object = *seen.place.object;
    const scoped_value<int> kept_iserrno(iserrno);
    // pos_file gets a copy, so the step's image can't be altered through the pointer. It may set
    // iserrno, which the statements before have left for the program, hence the scoped value.
    if (!seen.values.empty()) pos_file(object, 0, std::vector(seen.values).data());
    object.known = seen.values;
    object.rowid = seen.place.rowid;
}

bool return_to_own_record(const step_record& step, bool with_lock) {
    const record_place& own = step.own.place;
    // True here means that there is nothing to return to or no need for it, not that a record has
    // been read.
    if (!own.object || is_undone(own) || is_still_at(own, with_lock) || rowid_is_null(own.rowid)) return true;
    // What the program itself has changed there since isn't to be compared.
    const bool is_changed = own.object->count.updates != own.used.updates;
    const bool is_there =
        return_to(own, is_changed ? std::vector<std::uint8_t>() : step.own.values, with_lock);
    // A locked record still exists, so the object isn't put at the place of a missing one; the
    // caller sees the lock in iserrno.
    if (!is_there && !is_locked_error()) stand_at_place_of(step.own);
    forget_reads(own);
    return is_there;
}

void keep_own_record() {
    step_record* const step = running_step;
    if (!step || step->frame != scr || !step->own.place.object) return;
    record_place& own = step->own.place;
    object_info& object = *own.object;
    const bool is_kept = !(own.lock_state & lock_record) || is_still_at(own, true);
    // Nothing is done when no lock was held or it is still there, and the program's own choice of
    // another selection or record is respected.
    if (is_kept || object.selected != own.selected || is_led_away(*step)) return;
    const bool is_changed = object.count.updates != own.used.updates;
    if (!return_to_own_record(*step, true)) return;
    // Values seen before the program's own update would look like somebody else's change at the
    // next comparison.
    if (is_changed) step->own.values = as_last_seen(object);
    // The place is taken anew with its counters, so the next call measures from here.
    own = record_place_of(object);
}

// The record comes into the fields as it is now, but for what has been changed there meanwhile. An update
// compares that with what stood there before. False when the object has left the record, or can't compare.
static bool renew_fields(seen_record& own) {
    object_info& object = *own.place.object;
    seen_record now = seen_now(object);
    std::vector<std::uint8_t>& seen = own.values;
    const bool is_lost = is_undone(own.place) && has_no_record(object);
    // Without both images of one and the same rowid there is nothing to compare, and the fields
    // stay untouched.
    if (is_lost || seen.empty() || now.values.empty() || now.place.rowid != own.place.rowid) return false;
    // This must be a copy, because the loop writes old values back into now.values while `record`
    // collects what the fields are to show.
    std::vector<std::uint8_t> record = now.values;
    for (const object_field& field : object.layout.fields) {
        const auto of = [&](std::uint8_t* values) { return std::span(values + field.offset, field.width()); };
        const auto changed = of(object.record()), old = of(seen.data()), stored = of(now.values.data());
        // Say 5 was seen. If the field still holds 5 and the file has 6, both field and image
        // become 6. If the field holds 7, it stays 7 and the image stays 5, so a later update can
        // notice that 5 is no longer what is stored.
        if (std::ranges::equal(changed, old) || std::ranges::equal(changed, stored)) continue;
        std::ranges::copy(changed, of(record.data()).begin());
        std::ranges::copy(old, stored.begin());
    }
    renew_in_fields(object, record);
    seen = std::move(now.values);
    return true;
}

// What the program has meant for another record doesn't count as assigned to this one.
static void take_back_given(const step_record& step, const seen_record& own) {
    if (own.values.empty() || step.others.empty()) return;
    object_info& object = *own.place.object;
    const auto is_given = [&](const object_field& field) {
        return std::ranges::any_of(step.others, [&](const given_to& other) {
            // A change that was noted with a count of roll-backs matters only once that count has
            // moved. Fields are matched by the other object's layout, and within the same program.
            return other.roll_backs != other.object->roll_backs && other.object->program == object.program &&
                   other.object->layout.find(field.field);
        });
    };
    // The record is built aside and put into the fields in one go; fields that weren't given away
    // keep what they hold now.
    std::vector<std::uint8_t> record(object.record(), object.record() + own.values.size());
    for (const object_field& field : object.layout.fields)
        if (is_given(field))
            std::copy_n(own.values.begin() + field.offset, field.width(), record.begin() + field.offset);
    renew_in_fields(object, record);
}

static std::vector<row_record> records_of(const step_record& step) {
    std::vector<row_record> records = sel_row_records(step.frame->selection);
    // The selection's rowid for the step's own object may be that of an earlier row or place, so
    // the step's own is put in its stead.
    for (row_record& record : records)
        if (record.object == step.own.place.object) record.rowid = step.own.place.rowid;
    return records;
}

static bool has_current(object_info& object) {  // also while its file is closed for a CALL
    return !(object.o_flags & ob_no_current) && !rowid_is_null(seen_now(object).place.rowid);
}

static std::vector<joined_record> joined_records_now() {
    std::vector<joined_record> joined;
    for (const row_record& record : sel_row_records(scr->selection)) {
        // The size of `joined` serves as the index, which requires one row record for each object
        // of the selection, in the same order. It must be read before push_back.
        object_info& object = *scr->selection->objects[joined.size()]->info;
        const bool is_current = has_current(object) && object.rowid == record.rowid;
        joined.push_back({.seen = seen_now(object), .was_current = is_current});
        auto& [seen, was_current, is_gone, stored] = joined.back();
        // No rowid means that no single record stands behind this part of the row. Empty values
        // are the mark of that for return_to_joined and follow_joins.
        if (rowid_is_null(record.rowid)) {
            was_current = false;
            seen.values.clear();
        } else if (!was_current) {
            // The object has since read something else, so what seen_now reports isn't of the row.
            // The fields still hold the row's values, and these are taken with its rowid.
            seen.place.rowid = record.rowid;
            seen.values.assign(object.record(), object.record() + object.layout.record_size);
        }
    }
    return joined;
}

// The record on which the object stands, as it is by now. Where a change has given it another place in the
// key, the rows go on from the old one.
static bool reread_in_place(object_info& object) {
    const std::uint32_t rewritten = object.o_flags & ob_rewritten, lock = object.lock_state & lock_record;
    const bool was_known = !object.known.empty();
    object.o_flags &= ~rewritten;
    const bool is_there = need_open(object) == 0 &&
                          reread_known(object, lock ? std::uint32_t{get_lock} : 0, altrec.data()) == 0;
    object.o_flags |= rewritten;
    // An object that knew no values before goes on without them; else they would count as
    // something the program has read.
    if (!was_known)
        object.known.clear();
    else if (is_there)
        std::copy_n(altrec.begin(), object.layout.record_size, object.known.begin());
    return is_there;
}

// What the program has stored doesn't stay in the fields as if it had been assigned since.
static void count_stored_as_seen(joined_record& joined) {
    const object_info& object = *joined.seen.place.object;
    const std::vector<std::uint8_t> stored = std::exchange(joined.stored, {});
    for (const object_field& field : object.layout.fields) {
        const auto of = [&](auto* values) { return std::span(values + field.offset, field.width()); };
        // If 5 was seen, the program stored 7 and the field still holds 7, then 7 counts as seen,
        // and an 8 stored later by others comes in. If the field holds 9 by now, 5 stays and the 9
        // counts as changed.
        if (!stored.empty() && std::ranges::equal(of(stored.data()), of(object.record())))
            std::ranges::copy(of(stored.data()), of(joined.seen.values.data()).begin());
    }
}

// Whoever has changed the record, the next mode finds it as it is by then.
static void return_to_joined(const step_record& step, joined_record& joined, bool selects_anew) {
    auto& [seen, was_current, is_gone, stored] = joined;
    const record_place& place = seen.place;
    object_info& object = *place.object;
    // A part of the row without a record needs work only when the row is selected anew or the
    // object was used meanwhile.
    if (seen.values.empty() && !selects_anew && !is_used_since(place)) return;
    const bool stays = was_current && !is_undone(place) && has_current(object) && object.rowid == place.rowid;
    const bool has_key = was_current || sel_shows_key(scr->selection, object);
    // The old values are compared only if the object's key is known and the program hasn't updated
    // through it since; an empty vector stands for no comparison.
    const bool is_as_seen = has_key && object.count.updates == place.used.updates;
    const bool is_there =
        stays ? reread_in_place(object)
              : read_again_at(place, is_as_seen ? seen.values : std::vector<std::uint8_t>(), false);
    if (!is_there)
        stand_at_place_of(seen);
    else if (!stays)
        object.known.clear();
    object.selection = place.selection;
    if (!seen.values.empty()) {
        // Given fields, rolled-back values and stored values are settled in this order before
        // renew_fields, which takes each difference between the fields and the image for a change
        // to be kept.
        take_back_given(step, seen);
        if (is_undone(place))  // what was rolled back doesn't stay in the fields as if it had been assigned
            std::copy_n(object.record(), seen.values.size(), seen.values.begin());
        count_stored_as_seen(joined);
        is_gone = !is_there;
        if (is_there) renew_fields(seen);  // lines of a text can't be compared
    }
    if (is_gone || !was_current) object.o_flags |= ob_extracted;
    forget_reads(place);
}

// A mode, or somebody else, can give a record of the row another customer, or the one that was missing.
static void follow_joins(step_record& step) {
    std::vector<renewed_record> records;
    // What an outer object lacks may be there, and not be wanted.
    const auto is_needed = [](const object_info* object) {
        return std::ranges::any_of(scr->selection->objects, [&](const sel_object* each) {
            return each->info == object && each->group <= 1;
        });
    };
    for (const auto& [seen, was_current, is_gone, stored] : step.joined) {
        const record_place& place = seen.place;
        // The pointers reach into step.joined, so they hold until keep_fields replaces it at the
        // end. A record that is gone isn't passed on.
        if (!seen.values.empty() && !is_gone)
            records.push_back({place.object, seen.values.data()});
        else if (seen.values.empty() &&
                 (is_needed(place.object) || place.object->count.inserts != place.used.inserts))
            records.push_back({place.object, nullptr});
    }
    std::vector<std::uint8_t>& row = scr->selection->joined_row;
    if (scr->selection->has(sel_no_row_yet) && scr->shown_row.size() == row.size())
        std::ranges::copy(scr->shown_row, row.begin());  // the rows were read anew since
    const std::vector<joined_anew> found = sel_renew_joined(scr->selection, records);
    sel_keep_renumbered(scr->selection);
    if (found.empty()) return;
    for (const auto& [object, rowid, record] : found) {
        put_into_fields(*object, record);
        record_place place = record_place_of(*object);
        place.rowid = rowid;
        // Reading at the new rowid makes the partner current. If that fails, or the rows come from
        // a sort, the object is marked as extracted.
        const bool is_there = !rowid_is_null(rowid) && read_again_at(place, {}, false);
        if (!is_there || scr->selection->has(sel_sort_built)) object->o_flags |= ob_extracted;
        forget_reads(place);
    }
    // The images still describe the former partners; without new ones, the next give_back_reads
    // would bring those back.
    keep_fields(step);
}

bool has_joined_row(const step_record& step) {
    return !step.joined.empty() && std::ranges::none_of(step.joined, &joined_record::is_gone);
}

void run_second_page(step_record& step, const std::function<void()>& page) {
    const row_fields fields = sel_row_fields(step.frame->selection);
    row_keeper keeper;
    // A keeper of its own guards the row while the page runs, apart from the one in the step.
    keeper.start(fields);
    keeper.show_records(records_of(step));
    page();
    keeper.put_back();
    // False means that the object is no longer on the step's record, or can't compare it; then no
    // lock is taken either.
    if (!renew_fields(step.own)) return;
    const scoped_value<int> kept_iserrno(iserrno);
    record_place& own = step.own.place;
    if (!return_to(own, step.own.values, true)) return;
    // forget_reads needs the old place, so it comes before that is overwritten.
    forget_reads(own);
    own = record_place_of(*own.object);
}

void keep_fields(step_record& step) {
    if (!scr->selection || !has_current_row(scr->routine)) return;
    // The joined records are imaged only for a row that isn't a record of the screen's own object;
    // for the others step.own does this work.
    if (!step.own.place.object) step.joined = joined_records_now();
    step.others.clear();
    // A row that isn't empty is the sign by which give_back_reads and note_shown_record know that
    // the step keeps its fields.
    step.row = sel_row_fields(scr->selection);
    step.keeper.start(step.row);
    step.keeper.show_records(records_of(step));
}

void forget_entered(step_record& step) {
    const object_info& object = *step.own.place.object;
    const auto size = static_cast<std::size_t>(object.layout.record_size);
    row_keeper::put_back_notes(step.own.notes.get(), object.record(), size);
    keep_fields(step);
}

void give_back_reads(step_record& step, bool goes_on) {
    // When the program has led the user to another row, the fields must stay as they are, for they
    // are what the screen is about to show.
    if (step.row.fields.empty() || is_led_to_row(step)) return;
    // RE-SELECT looks for the row by what the fields hold, and a second object may have changed that.
    const bool selects_anew = scr->selection->has(sel_no_row_yet);
    record_place& own = step.own.place;
    if (!own.object && step.joined.empty()) return;
    // The kept row has to be in the fields first, because the merges below compare them with the
    // images.
    step.keeper.put_back();
    for (joined_record& joined : step.joined) return_to_joined(step, joined, selects_anew);
    if (!own.object) follow_joins(step);
    // An object that wasn't used since has no read to undo, but a row selected anew still needs
    // its record current. If it is gone, the object at least stands where it was.
    if (own.object && selects_anew && !rowid_is_null(own.rowid) && !is_used_since(own) &&
        !read_again_at(own, {}, true))
        stand_at_place_of(step.own);
    if (own.object && !goes_on) take_back_given(step, step.own);
    if (own.object && !is_undone(own) && (selects_anew || is_used_since(own))) renew_fields(step.own);
    // While the step goes on, the list stays, so that the last call can still take back what was
    // given to other records.
    if (!goes_on) step.others.clear();
}

bool take_stored_by_others(step_record& step) {
    seen_record& own = step.own;
    if (!own.place.object || own.values.empty() || is_undone(own.place)) return false;
    object_info& object = *own.place.object;
    if (!has_current(object) || object.rowid != own.place.rowid) return false;
    const scoped_value<int> kept_iserrno(iserrno);
    // The place is noted before the reread, since forget_reads needs the state from before it.
    const record_place place = record_place_of(object);
    const std::vector<std::uint8_t> shown(object.record(), object.record() + object.layout.record_size);
    const bool is_there = reread_in_place(object);
    if (is_there)
        renew_fields(own);
    else
        stand_at_place_of(own);
    forget_reads(place);
    // The comparison is with the bytes shown before, so a change by others in a field that the
    // user has altered too gives no reason to show the record again.
    return !std::ranges::equal(shown, std::span(object.record(), shown.size()));
}

bool read_shown_again(step_record& step) {
    const seen_record& own = step.own;
    if (!own.place.object || own.values.empty()) return true;
    object_info& object = *own.place.object;
    // True is also the answer when the object stands elsewhere; then nothing is read and the
    // fields stay.
    if (!has_current(object) || object.rowid != own.place.rowid) return true;
    const record_place place = record_place_of(object);
    const bool is_there = reread_in_place(object);
    // The record replaces the fields as a whole, without the merge of renew_fields, so nothing
    // typed there survives.
    if (is_there)
        renew_in_fields(object, {altrec.begin(), altrec.begin() + object.layout.record_size});
    else
        stand_at_place_of(own);
    forget_reads(place);
    return is_there;
}

// What has been read into the fields, too, is undone, unless they may hold proposals for the next new record.
// False when the record is gone.
static bool stay_on_own_record(const step_record& step, int mode_flags) {
    object_info& object = *step.own.place.object;
    // Without a rowid there is no record to return to, as on a screen whose object has found none;
    // just the place is restored.
    if (rowid_is_null(step.own.place.rowid)) {
        stand_at_place_of(step.own);
        forget_reads(step.own.place);
        return false;
    }
    if (!return_to_own_record(step, false)) return false;
    if (!only_enters(mode_flags))
        put_into_fields(object, {altrec.begin(), altrec.begin() + object.layout.record_size});
    return true;
}

// A search that has found nothing leaves its key in the fields, and so does a change that was refused. A
// screen that reads a part of the record may have no key there.
static bool drop_strange_key(object_info& object) {
    if (selected_fields(object) != 0) return false;
    const std::vector<std::uint8_t> record = as_last_seen(object);
    // Fields with the right key are left alone even if others differ, as those may be values that
    // the program has assigned.
    if (record.empty() || same_key(object, 1, object.record(), record.data())) return false;
    renew_in_fields(object, record);  // to a joined row around, the same one
    return true;
}

bool follow_program(step_record& step, int mode_flags) {
    const record_place& own = step.own.place;
    const scoped_value<int> kept_iserrno(iserrno);
    // This comes first, as what follows judges by the fields and by the object's counters, and
    // both are put in order here.
    give_back_reads(step);
    if (!own.object || is_unused_or_undone(own)) return false;
    object_info& object = *own.object;
    const row_id now = record_place_of(object).rowid;
    // A rowid equal to the step's own doesn't count as staying when the object is marked by an
    // insert in a mode that does more than enter.
    const bool has_left = (object.o_flags & ob_was_insert) && !only_enters(mode_flags);  // for a refused one
    if (!rowid_is_null(now) && now == own.rowid && !has_left) {
        forget_reads(own);
        return !only_enters(mode_flags) && drop_strange_key(object);
    }
    if (!is_led_to_row(step)) {
        const bool had_record = !rowid_is_null(own.rowid) && !(mode_flags & mode_rec::remove);
        const bool has_deleted = object.count.deletes != own.used.deletes;
        // Reaching the next line takes three things: the step had a record, it couldn't be made
        // current again, and the object has deleted something since. A record that has vanished
        // without a delete through this object gives false.
        if (stay_on_own_record(step, mode_flags) || !had_record || !has_deleted) return false;
        object.o_flags |= ob_deleted;
    }
    // `own` refers into step.own, so it describes the new place from here on; comparisons with the
    // old one have to come before.
    step.own = seen_now(object);
    return true;
}
