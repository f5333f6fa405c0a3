// Entering, changing and writing back the telephone directory.
#pragma once

#include <string>

#include "curses/curses.h"
#include "mail/desk/picking/pick_list.h"

struct pick_entry;

extern bool use_company;  // the directory is ordered and searched by company, else by name

void tel_heading(WINDOW* window);
std::string tel_line(const pick_entry& entry);  // as the pick list shows it
void add_tel(WINDOW* window);                   // row after row, until the user cancels
// Edits an entry where the pick list shows it; true when it was changed.
bool mod_tel(WINDOW* window, int row, int column, pick_entry& entry);
// After a pick that returned true: stores the changed entries, and drops the marked ones of `delete_numbers`.
void write_new_tel(pick_mode mode);
