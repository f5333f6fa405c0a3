// The OPTIONs of menus and the buttons of screens: who may see them, their texts, and their keys. `option` is
// an option_rec, `list` the first operation of the routine's DETAIL.
#pragma once

#include <string>
#include <vector>

#include "runtime/program/program_state.h"

struct cust_entry;

inline op_link option_of(op_link operation) {
    return table_get(operation, op_stored_operands::record);
}

std::vector<op_link> option_operations(op_link list);
bool has_more_flag(op_link option, int flag);  // one of option_rec::more_flags

bool option_hidden(op_link option);     // HIDDEN: only its hot key reaches it
bool option_permitted(op_link option);  // by the user's level and the customisation
bool option_available(op_link option);  // permitted, and its WHEN holds

// The customised text or the option's own, padded to the frame's option width.
std::string option_text(op_link option, const cust_entry* custom, bool no_padding);

// The operation of the option with DEFAULT-BUTTON, or 0.
op_link default_option(op_link list);

struct found_option {
    op_link operation = 0;
    bool run = false;  // at once; else the highlight only moves there
};
// The option for a hot key (below 0) or hot letter, looked for from behind the operation `current`. Without
// one it beeps, and gives `current`, or 0 with `no_stay`.
found_option find_option(op_link routine, op_link current, int key, bool no_stay);
