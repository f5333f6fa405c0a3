// The life of one enquiry in the builder: it is read or set up, edited on the main screen, and left.
#pragma once

#include <string>

#include "display/display.h"

namespace zorenq {

// Edits the file of `enquiry_path` in the program's main window, until the user leaves it.
void edit_enquiry(di_window* window);

// A text that the builder could not open again is never written. False after the errors have been shown.
bool reads_back(const std::string& enquiry);
// One that the runner refuses is written only when the user has seen why, and still wants it.
bool runs_or_is_wanted();
// Writes the model to its file. False after a message: the old file is whole, and the model still `changed`.
bool save_enquiry();
// Fills the model from the file. False when that holds no statement; errors give the enquiry up.
bool re_parse();
void show_format(di_window* window);

// The pop-up menus of the main screen. The first is true when it has made a report of the list, and so has
// read the model anew.
bool do_report(di_window* main_window);
void do_extra();

int give_help();

}  // namespace zorenq
