// What each user has chosen once and for all, kept in his profile.
#pragma once

#include <string>
#include <vector>

extern std::string whoami;  // the program's name, and its section of the profile

struct personal_form {
    int id;
    std::string name;
};

struct user_options {
    std::string printer;
    std::string list_sort;    // U by user, D by date
    std::string list_filter;  // Y: unprinted reports only
    std::string print_first;  // Y: Print stands before Show
    std::string scale;        // percent, of wide reports at a workstation
    std::string confirm_reprint;
    std::string scale_in_use;  // what the viewer has changed it to; not kept
    std::vector<personal_form> forms;
};
extern user_options uo;

void get_user_defaults();

// Each writes only its own entries, and tells the user when it can't.
void write_user_defaults();  // all but the forms
void write_user_forms(bool with_printer);
