// The steps in which a user works: one record entered, corrected or removed, one CONFIRM, one menu.
// `routine` is a screen_rec, `mode_flags` are a mode_rec's; stops are explained in screen_state.h.
#pragma once

#include <functional>
#include <vector>

#include "runtime/screens/screen_state.h"

struct step_progress;

inline constexpr int input_modes = mode_rec::entry | mode_rec::correct;
inline bool has_all(int flags, int wanted) {
    return (flags & wanted) == wanted;
}
// A mode that starts a new record.
inline bool only_enters(int mode_flags) {
    return (mode_flags & input_modes) == mode_rec::entry;
}

// A mode that reads its record again, to change, remove or lock it.
inline bool takes_record(int mode_flags) {
    return (mode_flags & mode_rec::lock) ||
           ((mode_flags & mode_rec::process) && (mode_flags & (mode_rec::correct | mode_rec::remove)));
}
inline bool needs_record(int mode_flags) {
    return (mode_flags & mode_rec::current) || takes_record(mode_flags);
}

// One step of a screen. A correction starts at `start_field` (the key of an input) when that isn't 0. A page
// to which the user can come back has its progress elsewhere.
// Whatever it locks of the screen's object is released when it returns.
step_end proc_modes(op_link routine, int mode_flags, op_link start_field = 0,
                    step_progress* of_page = nullptr);

// Runs statements while the user is on the mode bar, as behind a button of the screen. They can lead him to
// another record, like the routine that a mode performs.
step_end run_between_steps(op_link routine, const std::function<walk_stop()>& statements);

// The user has cancelled the running step in a field: whether he goes on with a new record after all, when
// asked.
bool stays_in_entry(op_link routine);

// Undoes a cancelled step and shows the record that was current. `with_confirm` also releases the lock and
// runs NOT-CONFIRMED. Returns `walk_ended`, or where those statements want the step to go on, if it may.
walk_stop back_out(op_link routine, int mode_flags, bool with_confirm, bool changed, bool may_go_on = false);

void put_back_fields_found(op_link routine);
// Runs the statements of NOT-CONFIRMED. What they assign stays.
walk_stop run_not_confirmed(op_link routine, const std::function<walk_stop()>& statements);

// Shows the current row again, or the next one where somebody has removed its record.
void return_to_current_row(op_link routine, object_info& object, int mode_flags);

// Shows the record to which the program has led the user.
void show_where_led(op_link routine);

// Where the step's change was rolled back: goes to the record at which it has begun, as that is in the file
// now.
void return_after_roll_back(op_link routine);
// The same at the step's end, and shows it, or the next one where it has gone. False when there is nothing to
// be shown by this.
bool show_after_roll_back(op_link routine, int mode_flags);

// After Duplicate has tried to insert: makes the copy the current record, or the one that it was made from
// where the file has refused it. False when it hasn't tried.
bool go_to_copy(op_link routine, int mode_flags);

// After a change on a form: the next and the previous record are the neighbours of the one shown, also where
// its key is new. STAY-IN-CORRECT goes on from the old place.
void follow_record(op_link routine);
// Brings the review area up to date with what a step has done to the screen's object.
void fin_review(op_link routine, int mode_flags);
// The same when the program has asked for it or has selected anew: on the old row, if that is still there.
void redraw_rows(op_link routine);

// The CONFIRM (a confirm_rec) of a screen or procedure. `clicked` is set when its stop is a field that the
// user clicked on. `drawing`, if any, is the di_drawing_for of what its BEFORE shows.
walk_stop proc_confirm(op_link confirm, op_link routine, int mode_flags, bool& clicked,
                       step_progress* progress, std::uint32_t drawing = 0);
// The same for the menu's option with this operation, which runs when it is confirmed.
walk_stop confirm_option(op_link confirm, op_link routine, op_link option_operation);
// The confirm_rec of the routine, 0 when it has none.
op_link confirm_of(op_link routine);

// What can send the user back when he has passed the last field: a key that is still pending, or a field of a
// form that fails its checks.
walk_stop last_checks(op_link routine, bool& clicked, step_progress* progress);

// Runs the customisation's trigger for the current mode, if it has one. False when it refuses.
bool mode_trigger(std::uint32_t point);

void menu(op_link routine);
walk_stop run_option(op_link routine, op_link option_operation);

// The key that the user presses on an option or a mode.
int wait_on_button(std::int32_t button);
// Runs the AFTER section of a screen or menu; true when it ends with BACK-TO-DETAIL and there is a user to go
// back to.
bool after_section_goes_back(op_link routine);
