// Windows in which the user picks a printer, a form, a printcap entry or a report directory. False, and
// nothing is changed, when he picks none.
#pragma once

#include <string>
#include <vector>

#include "printmgr/screens/parts.h"
#include "printmgr/settings/print_setup.h"

bool show_all_printers(std::string& printer);
bool show_fly_printers(std::string& printer);  // sorted, and typing a name's start goes there
bool show_all_printcaps(std::string& printcap);
bool show_all_altrepdirs(const std::vector<std::string>& directories, std::string& directory);

bool show_all_forms(print_setup& setup);
bool show_all_avail_printers(print_setup& setup);  // those that carry its form, if that is defined
bool show_default_forms(const std::string& type, form_definition& chosen);

// How every list of forms looks.
std::vector<label> form_headings();
std::vector<list_layout::column> form_columns();
std::vector<std::string> form_cells(const form_definition& form, const std::string& mark);
