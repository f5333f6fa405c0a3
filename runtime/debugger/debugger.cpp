// This runtime has no debugger: programs compiled for it run as all others.
#include "runtime/debugger/debugger.h"

#include "runtime/program/table_dump.h"

// Keeps the table's dump functions in the program, where nothing else calls them.
extern void (*const dump_entry)();
void (*const dump_entry)() = _show_head;

std::int16_t deb_step = 0;
op_link deb_op = 0;

bool is_break(op_link, op_link) {
    return false;
}
void debug(op_link, std::string_view) {}
