/*
 * Turns a mode record of the current program into a run-time entry, and finds a record by exact
 * name in the header's list, where the first match wins.
 */
#include "runtime/screens/screen_state.h"

mode_entry entry_of_mode(op_link mode) {
    return {.mode = mode,
            .program = prg,
            .flags = table_get(mode, mode_rec::m_flags),
            .key = static_cast<std::int32_t>(mode),
            .name = std::string(table_text(table_get(mode, mode_rec::m_name)))};
}

op_link mode_named(std::string_view name) {
    for (const auto mode : table_list(prg->table, get(head, op_header::h_modes), mode_rec::m_next))
        if (table_text(table_get(mode, mode_rec::m_name)) == name) return mode;
    return 0;
}
