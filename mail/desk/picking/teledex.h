// Entering, changing and writing back the telephone directory.
#pragma once

#include <string>

#include "curses/curses.h"

struct pick_entry;

extern bool use_company;  // the directory is ordered and searched by company, else by name

void tel_heading(WINDOW* window);
std::string tel_line(const pick_entry& entry);  // as the pick list shows it
void add_tel(WINDOW* window);                   // row after row, until the user cancels
// Edits an entry where the pick list shows it, and stores it; true when it was changed.
bool mod_tel(WINDOW* window, int row, int column, pick_entry& entry);
void write_new_tel();  // without the marked entries, after the pick for `delete_numbers`
