// The current row of the running screen, whether it comes from a selection or straight from the screen's
// object.
#pragma once

#include <span>
#include <vector>

#include "runtime/program/program_state.h"
#include "runtime/select/select.h"

bool has_current_row(op_link routine);
// Reads the current record again into the fields. False with `iserrno`.
bool reread_row(op_link routine, bool lock);
// Puts the selection's current row into the fields again, as it is stored now where that can be known.
bool current_row_into_fields(op_link routine);
op_link selected_fields(const object_info& object);  // the field list that the selection has of it; 0: all

// The next row that passes the user's filters, moved into the fields; false when there is none.
bool scr_fetch(sel_direction direction);

// The current record as the program has last read or written it; empty when there is none.
std::vector<std::uint8_t> as_last_seen(object_info& object);
// The same with what others had changed by then.
std::vector<std::uint8_t> as_stored(object_info& object);
// Gives the program's fields the values that the screen selects from the record.
void put_into_fields(object_info& object, const std::vector<std::uint8_t>& record);
// The same when they hold that record already, as it was before: to the loops around it is no other one.
void renew_in_fields(object_info& object, const std::vector<std::uint8_t>& record);

// The record on which an object stands, and how it is used there.
struct record_place {
    object_info* object;
    row_id rowid;
    std::int16_t index, lock_state;
    std::int32_t selection;
    const field_choice* selected;
    io_counters used;
    std::uint32_t roll_backs, changes;  // as its flags tell them
};
record_place record_place_of(object_info& object);
inline bool is_used_since(const record_place& place) {
    return place.object->count != place.used || place.object->roll_backs != place.roll_backs;
}
// On demand also with the lock: a program that was called has closed the file, and ended it.
inline bool is_still_at(const record_place& place, bool with_lock) {
    const int lost_locks = place.lock_state & ~place.object->lock_state;
    return !is_used_since(place) && !(with_lock && (lost_locks & lock_record));
}
// Goes back there unless the object still is, on demand also with the lock. `seen` is the record as
// the program knows it: what others have changed meanwhile, an update compares with that. False, without a
// current record, when it is locked or gone, also when another one has got its number.
bool return_to(const record_place& place, std::span<const std::uint8_t> seen, bool with_lock);
// The same, and reads the record again also where the object still is there.
bool read_again_at(const record_place& place, std::span<const std::uint8_t> seen, bool with_lock);
void forget_reads(const record_place& place);  // what was only read changes no list

// To show a row the program reads what it likes, also through the objects of the selection. Afterwards these
// stand on their records again, and the fields hold the row, but for what the program has assigned.
class row_stay {
  public:
    explicit row_stay(sel_state& selection);
    void end();  // not when the run ends in the middle

  private:
    struct kept_object {
        record_place place;
        sel_object* from;                // may have the record as it was before the program's last change
        std::vector<std::uint8_t> seen;  // empty where the file doesn't tell
    };
    std::vector<kept_object> places;
    const row_fields fields;
    row_keeper keeper;
};
