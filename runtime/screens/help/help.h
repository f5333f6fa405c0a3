// The answers to the help keys and the information key. The one-line help of the next input is the display
// interface's `helpline`.
#pragma once

#include <string>

#include "runtime/program/program_state.h"

extern op_link helpfield;           // field_rec of the field being entered, 0 for none
extern std::string helpfield_file;  // its help file on the workstation, empty for none
extern int helpfield_id;            // and its topic there
extern std::int16_t help_start;     // the next help key begins with the first kind of help
extern std::int16_t dont_help;      // the help key goes to whoever reads the field

// 0, or -1 when help is switched off.
int give_help();
int give_phelp();  // without the program's help
int give_nhelp();  // also when help is switched off

bool program_help();  // whether the workstation client was asked for the program's
void add_help();      // nothing here calls it

int give_info();  // the first character of the user's answer
