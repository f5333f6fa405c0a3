// The walk from field to field while a user enters or corrects them, and the buttons of a screen's window.
#pragma once

#include "display/display.h"
#include "runtime/program/walk_stop.h"
#include "runtime/screens/entry/accept_desc.h"

struct step_progress;

struct entry_start {
    bool* changed = nullptr;  // set when a value was taken, or help or an ON clause ran
    bool going_back = false;
    bool redisplay = false;  // the first field was clicked: a check box or radio button acts at once
    step_progress* progress = nullptr;
    op_link first = 0;  // of a loop's body: what stands before it is entered by the loop's caller
};

// Enters the run of input operations at a stop; `mode` is free_movement or one of its relatives. Returns the
// first operation behind them, where the walk goes on, or `backed_out` with `escape` set.
walk_stop proc_entry(op_link routine, walk_stop from, int mode, entry_start start = {});

// Statements that run for a field can give it another value. The user sees that before he confirms it.
class seen_value {
  public:
    explicit seen_value(const accept_desc& input);  // which must outlive it
    void renew() const;

  private:
    const accept_desc& field;
    const std::uint8_t* storage;  // its subscript may have changed, too
    checked_value value;
};

// OK means what stands there. Where a default takes its place then, the button is asked for again.
class seen_text {
  public:
    explicit seen_text(const accept_desc& input);  // which must outlive it
    void ask_again_if_replaced() const;

  private:
    const accept_desc& field;
    const std::string text;
};

// Runs the statements from there on; those of ON ERROR belong to the input operation that the user has
// `left`.
walk_stop proc_behind(op_link left, op_link from);

// A copy can't keep a value that must be new.
bool must_be_new(const accept_desc& input);

// Tells the loop around it that nobody is asked for this input now.
void note_passed(const accept_desc& input);
// Shows a field that the user passes by, perhaps as it is closed by now.
void show_passed(const accept_desc& input, step_progress* progress);

// Acts on `have_pending_key`: where to go on, or `walk_ended` for nowhere else. `redisplay` is set after a
// click on a field.
walk_stop proc_pending_key(bool& redisplay);

// Runs the OPTION of the current screen that has this hot key, or for key 0 the one under the mouse;
// `as_entry` runs it as in the mode "entry". Where its statements have stopped.
walk_stop do_screen_button(int key, bool as_entry, bool* found = nullptr);
void unpress_screen_button();
void release_button(di_key key);

// The OK and Cancel buttons of the workstation client. True when this call disabled one.
enum ok_cancel_change : int { ok_cancel_enable = -1, ok_cancel_show = 0, ok_cancel_disable = 1 };
bool show_ok_cancel(int change);
// Waits on them: `walk_ended` for OK, `backed_out` for Cancel, or the input that the user chose instead;
// `clicked` tells whether with the mouse.
walk_stop ok_cancel_step(bool ok_first, bool* clicked = nullptr);
