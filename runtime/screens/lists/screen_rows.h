// The current row of the running screen, whether it comes from a selection or straight from the screen's
// object.
#pragma once

#include <vector>

#include "runtime/program/program_state.h"
#include "runtime/select/select.h"

bool has_current_row(op_link routine);
// Reads the current record again into the fields. False with `iserrno`.
bool reread_row(op_link routine, bool lock);
// Puts the selection's current row into the fields again, as it is stored now where that can be known.
bool current_row_into_fields(op_link routine);
op_link selected_fields();  // the field list of the selection's first object; 0: all

// The next row that passes the user's filters, moved into the fields; false when there is none.
bool scr_fetch(sel_direction direction);

// The record on which an object stands, and how it is used there.
struct record_place {
    object_info* object;
    row_id rowid;
    std::int16_t index, lock_state;
    std::int32_t selection;
    const field_choice* selected;
    io_counters used;
};
record_place record_place_of(object_info& object);
// Goes back there, also with the lock, when the object has been used since. False when the record is gone.
bool return_to(const record_place& place);

// To show a row the program reads what it likes, also through the objects of the selection. Afterwards these
// stand on their records again, and the fields hold the row, but for what the program has assigned.
class row_stay {
  public:
    explicit row_stay(sel_state& selection);
    void end();  // not when the run ends in the middle

  private:
    struct kept_object {
        record_place place;
        sel_object* from;
        std::uint32_t changes;  // as its flags tell them
    };
    std::vector<kept_object> places;
    const row_fields fields;
    row_keeper keeper;
};
