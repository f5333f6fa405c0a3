// Statements that this runtime has no code for. A batch run passes over what would only be drawn; anything
// else ends the program with a report that names it.
#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/values/value_stack.h"
#include "runtime/program/errors.h"
#include "runtime/screens/screens.h"
#include "runtime/screens/showing/grid_export.h"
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
