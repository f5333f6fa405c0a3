// What the desk's tools need of the desk: its heading and its list of folders.
#pragma once

#include <string>
#include <string_view>

#include "curses/curses.h"

void display_heading(WINDOW* window);  // with the lines of rows 2 and 21

// A line of a list of folders; row and column count from 1 inside the window. `special`: the Inbox or a
// folder of the user's defaults. An empty name clears the line.
void show_folder_name(WINDOW* window, int row, int column, bool current, std::string_view name, bool special);

std::string current_folder_name();  // the one under the cursor of the folder pane

// Puts a folder that has just been made into folder_list. The open folder stays the current one.
void folder_added(const std::string& name);
// After a change of the user's defaults: the kinds and the order of folder_list. The open folder stays the
// current one.
void folders_rearranged();

// The messages of the Inbox; `own_store` false asks for the one on this machine of a user who isn't at home.
int inbox_count(bool own_store);
