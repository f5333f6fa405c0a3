// What each user has chosen once and for all, kept in his profile.
#pragma once

#include <string>
#include <vector>

#include "printmgr/field_text.h"

extern std::string whoami;  // the program's name, and its section of the profile

struct personal_form {
    int id;
    std::string name;
};

struct user_options {
    field_text printer;
    field_text list_sort;    // U by user, D by date
    field_text list_filter;  // Y: unprinted reports only
    field_text print_first;  // Y: Print stands before Show
    field_text scale;        // percent, of wide reports at a workstation
    field_text confirm_reprint;
    field_text scale_in_use;  // what the viewer has changed it to; not kept
    std::vector<personal_form> forms;
};
extern user_options uo;

void get_user_defaults();

// Each writes only its own entries, and tells the user when it can't.
void write_user_defaults();  // all but the forms
void write_user_forms(bool with_printer);
