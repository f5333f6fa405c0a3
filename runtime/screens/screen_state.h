// What all parts of a running screen share: how a step tells its outcome, and the frame's modes.
//
// 1. Whatever lets the user act gives back a `walk_stop`, as `proc` does. Whole steps, modes and shown rows
//    give a `step_end` instead.
// 2. Who gives `backed_out` because the user cancelled has set `escape`. A step that ends normally clears it;
//    then `conf_esc` keeps it for the mode loop.
// 3. `re_enter` is set by whoever sends the user back to a field, and cleared when that field has been left.
// 4. `have_pending_key` (display.h) is a key that ended one input and is still to be acted on. It is cleared
//    by who acts on it, at the end of a step, and wherever a routine's body starts or ends.
// 5. Without a list of modes there are no edit checks, and the routines that are called are only shown. The
//    current mode is what the program sees.
#pragma once

#include <utility>

#include "lib/scoped_value.h"
#include "runtime/dispatch.h"
#include "runtime/program/program_state.h"

inline std::int16_t escape = 0;      // the user is leaving a screen
inline std::int16_t conf_esc = 0;    // `escape` as the last step left it
inline std::int16_t sub_screen = 0;  // a called screen was left by escape, and its call hands that upwards
inline std::int16_t ref_rev = 0;     // the review area must be drawn anew

inline std::int16_t re_enter = 0;                       // how the next field is entered; 0: as usual
inline constexpr std::int16_t re_enter_mandatory = 1;   // the user can't move away from it
inline constexpr std::int16_t re_enter_optional = -1;   // an empty input keeps its value
inline constexpr std::int16_t re_enter_automatic = -2;  // its value is checked again without input

// How fields are entered.
inline constexpr int free_movement = 0;  // in any order, and an empty input keeps the value
inline constexpr int new_entry = mode_rec::entry;
inline constexpr int entry_over_record = mode_rec::correct;  // in a mode that both enters and corrects

// A frame that is past its fields, or goes back to them, is neither finishing nor has OK pressed.
inline void stop_finishing() {
    scr->flags &= ~(frame_finishing | frame_ok);
}

// --- the routine's record ---

inline bool has_review(op_link routine) {
    return (table_get(routine, screen_rec::s_review) & screen_rec::has_review) != 0;
}
inline bool is_data_grid(op_link routine) {
    return (table_get(routine, screen_rec::s_review) & screen_rec::data_grid) != 0;
}
inline bool runs_bottom_to_top(op_link routine) {
    return (table_get(routine, screen_rec::s_review) & screen_rec::bottom_to_top) != 0;
}
// All its fields are live at once.
inline bool is_form(op_link routine) {
    return (table_get(routine, screen_rec::s_options) & screen_rec::form_entry) != 0;
}
inline int review_occurs(op_link routine) {
    return table_get(routine, screen_rec::s_occurs);
}
inline object_info* primary_object(op_link routine) {
    const op_link object = table_get(routine, screen_rec::s_primary);
    return object ? &object_at(object) : nullptr;
}

// --- modes ---

// The entry of a mode_rec of the current program.
mode_entry entry_of_mode(op_link mode);
// The current program's mode_rec of that name, or 0.
op_link mode_named(std::string_view name);

// For a scope the frame has this mode and no other.
class only_mode {
  public:
    explicit only_mode(op_link mode)
        : entry(entry_of_mode(mode)), list(scr->modes, {&entry, 1}), current(scr->mode, &entry) {}

  private:
    mode_entry entry;
    scoped_value<std::span<mode_entry>> list;
    scoped_value<mode_entry*> current;
};
