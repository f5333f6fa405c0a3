// Which routines of a program others may call: the manager announces the same that a service runs.
#pragma once

#include <cstdint>
#include <vector>

#include "lib/table/table_view.h"

// Their screen_rec, in the order of the table.
inline std::vector<std::uint32_t> api_routines(const table_view& table) {
    std::vector<std::uint32_t> routines;
    for (const auto routine : table_list(table, table.header(op_header::h_screens), screen_rec::s_next)) {
        const int flags = table.get(routine, screen_rec::s_flags);
        if ((flags & screen_rec::api) && (flags & screen_rec::kind) == screen_rec::procedure)
            routines.push_back(routine);
    }
    return routines;
}
