// Statements that this runtime has no code for. A batch run passes over what would only be drawn; anything
// else ends the program with a report that names it.
#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/values/value_stack.h"
#include "runtime/program/errors.h"
#include "runtime/screens/screens.h"
#include "runtime/screens/showing/grid_export.h"
#include "runtime/statements/reports.h"
#include "runtime/statements/statements.h"

// --- screens ---

void export_column(int, std::string_view, char, bool, std::string_view) {
    not_available("The export of a data grid");
}
void export_by_trigger(const std::vector<std::string>&) {
    not_available("The export of a data grid");
}

int proc_confirm(op_link, op_link, int) {
    not_available("CONFIRM");
}
void menu(op_link) {
    if (_batched) miscerror("Menu OPTION in batched program");
    not_available("MENU");
}
int proc_screen(op_link, int, op_link) {
    not_available("SCREEN");
}

// --- reports ---

int report(op_link, bool, op_link, bool) {
    not_available("REPORT");
}
void rep_finish(op_link) {}
void report_section(op_link, op_link, int, std::uint32_t, std::uint32_t, std::uint32_t, op_link) {
    not_available("REPORT");
}
void print(op_link, op_link) {
    not_available("REPORT");
}
void skip(op_link, std::uint32_t, bool) {
    not_available("REPORT");
}
void need(op_link, std::uint32_t) {
    not_available("REPORT");
}
void page(op_link, bool, bool, bool) {
    not_available("REPORT");
}
// Without a running report nothing is evaluated.
void set_report_value(op_link, op_link, int) {
    sp = -1;
}
