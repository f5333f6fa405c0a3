// The modes of a running screen: which ones it offers, the bar on which the user chooses one, and what each
// of them does. Their results are `done`, or the EXIT or BREAK that ends the screen.
#pragma once

#include <string>

#include "runtime/program/walk_stop.h"

// Gives the new frame its modes: those of the list `modes`, for 0 the routine's own.
void mode_list(op_link routine, int call_flags, op_link modes);

enum mode_validity { mode_not_now = -1, mode_unusable = 0, mode_usable = 1 };  // not now: its WHEN is false
mode_validity valid_mode(op_link routine, const mode_entry& mode);
bool mode_condition_holds(const mode_entry& mode);

// A procedure or menu is part of the screen that calls it: there the user has chosen the mode. Without such a
// screen, or where the call names modes, it has its own.
const scr_frame& frame_with_mode(const scr_frame& frame);

// Makes the first mode current that has all these flags; false, and a beep unless `quiet`, when there is
// none.
bool mode_np(int flags, bool quiet);

// A routine that runs in its caller's mode may belong to another program than the mode does.
class in_program_of {
  public:
    explicit in_program_of(const mode_entry& mode) { set_prg_ptrs(mode.program); }
    ~in_program_of() { set_prg_ptrs(outer); }
    in_program_of(const in_program_of&) = delete;
    in_program_of& operator=(const in_program_of&) = delete;

  private:
    prg_rec* outer = prg;
};

// The DETAIL of a screen and its AFTER section. `initial_mode` is a list_rec of a mode, or 0.
void proc_screen(op_link routine, int call_flags, op_link initial_mode);
// The mode bar, until the user leaves it. `fill`: the review area is still empty.
step_end get_mode(op_link routine, bool fill);

struct mode_run {
    bool once = false;        // an entry mode makes one entry
    bool back_out = false;    // and then shows the current record in any case
    op_link start_field = 0;  // of a correction
};
step_end run_mode(op_link routine, int mode_flags, mode_run how = {});
// FIND-FOR-CURRENCY: whether the user names the record before the mode works on it.
bool finds_record_first(op_link routine, int mode_flags);
void find_and_show(op_link routine);
// A step to the next or previous row, which is taken back when showing the row stops. As `show_row`.
step_end step_and_show(op_link routine, bool down);

// A click in the review area makes that row current.
step_end review_click(op_link routine);
bool review_row_click(op_link routine);  // whether it was on the current row, for a mode that takes that
