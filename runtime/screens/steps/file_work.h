// What the modes of a screen do to its primary object.
#pragma once

#include <vector>

#include "runtime/program/program_state.h"

// A record is read again by its place in the file. When another clerk has removed it, a new record may have
// taken that place: `before` is what was last seen there.
bool is_replaced(object_info& object, const std::vector<std::uint8_t>& before);

// Reads the current record again for a mode that needs it: with a lock if it changes or locks that, unless
// corrections are optimistic. False after a message.
bool take_record(op_link routine, int mode_flags);
// The same for a row that is joined or has only some columns, without a lock: that is for the mode's GET.
// What the user sees there must still be stored. Where he sees that a record is missing, only LOCK needs it.
bool take_joined_row(op_link routine, int mode_flags);
// Lets go of the step's record. A correction's changes are dropped, and with `redisplay` the stored record
// is shown.
void proc_unlock(op_link routine, int mode_flags, bool redisplay);

// Inserts, updates or deletes as the mode says, then runs its PERFORM. False with `iserrno` after a message.
bool proc_file(op_link routine, int mode_flags);
// Only that, once for a record of several pages: when the first one is confirmed or left. A page that is
// called behind its confirmation has its own turn.
void perform_mode();

// Empties the screen's record, except for the fields of the key that orders the screen.
void init_ob_rec(op_link routine, object_info& object);
