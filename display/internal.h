// Shared by the display interface's own files only.
#pragma once

#include <algorithm>
#include <utility>

#include "curses/curses.h"
#include "display/backend.h"
#include "display/client/client_styles.h"
#include "display/text_width.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"

// Calls an operation of the back end in use. Nothing in batch runs, before the start, and where the
// back end lacks the operation.
template <class... Parameters, class... Arguments>
void di_tell(void (*di_back_end_operations::*operation)(Parameters...), Arguments... arguments) {
    if (_batched || !main_win) return;
    if (auto call = di_back_end().*operation) call(arguments...);
}

inline bool di_character_mode() {
    return !_batched && !zorclient_mode;
}
inline bool di_client_mode() {
    return !_batched && zorclient_mode;
}

// Geometry is kept twice: in the caller's units and in whole cells.
inline std::uint8_t di_cells(double value) {
    return static_cast<std::uint8_t>(std::clamp(value, 0.0, 255.0));
}

inline bool di_same(double a, double b) {
    return di_cmp_fp(a, b) == 0;
}

// The flags that must agree for an existing field to stand for the wanted one.
inline std::uint32_t di_compared_flags(di_field_type type) {
    constexpr std::uint32_t of_inputs = di_fld_no_echo | di_fld_fixed_pitch | di_fld_disabled | di_fld_right |
                                        di_fld_lower_case | di_fld_upper_case | di_fld_centred |
                                        di_fld_permanent | di_fld_italic;
    constexpr std::uint32_t reserved = 0x20000000;
    constexpr std::uint32_t passing = reserved | di_fld_current_row | di_fld_aligned | di_fld_highlighted;
    return type == di_input_field ? of_inputs : ~passing;
}

// A row below the window that is the screen's last one belongs to the message line.
inline bool di_goes_to_message_line(const di_window* window, double row) {
    return !zorclient_mode && _msg_win && row >= window->height && di_same(row, main_win->height);
}

// Keeps a field of the message line alive while it is edited: help, messages and the other keys that work
// everywhere clear that line in the middle of the entry.
class di_held_field {
  public:
    explicit di_held_field(const di_field* field);
    ~di_held_field();
    di_held_field(const di_held_field&) = delete;
    di_held_field& operator=(const di_held_field&) = delete;
};

// The text goes to standard output at its screen position.
void di_batch_text(const di_window* window, double row, double col, std::string_view text);
void di_end_batch_line();

// As clrmsg, but the terminal keeps the text until another one comes, or the next key is read.
void di_erase_message();
extern bool di_message_erased;

// Shows the messages that came while the user left all screens.
void di_tell_untold();
void di_tell_untold_at_end();  // of the program, while its screen is still there

int di_wait_for_child(int child);  // its wait status, 0 when it can't be waited for

// On a terminal, pressing the mouse's button takes a typed text as Enter does, instead of dropping it.
extern bool mouse_ends_entry;
