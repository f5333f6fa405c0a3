// What the command key and the mail key start, in every program that talks to a user.
#pragma once

#include <string>

#include "display/display.h"

// Offers the site's commands, and a shell to users with that right. 1 when one was chosen and run, else 0.
int cmnd();

// Runs a shell line, or for an empty one the user's shell; modes as in command_list.h. `output` is a window
// over the whole screen that hides what is there.
void do_a_shell(const std::string& command, std::string directory, char mode, di_window* output);
extern std::string cmnd_def_home;  // where commands run that name no directory; empty: the current one

int mail_util(int result);  // returns its argument
