// What the command key and the mail key start, in every program that talks to a user.
#pragma once

#include <functional>
#include <string>

#include "display/process/child_process.h"
#include "display/widgets/command_list.h"

// Offers the site's commands, and a shell to users with that right. 1 when one was chosen and run, else 0.
int cmnd();

// What a command needs of the screen that it is started from.
struct command_screen {
    std::function<void()> hide;  // blanks a window over the whole terminal
    std::function<void(const arg_vector& arguments)> page_output;
};
// Runs a shell line, or for an empty one the user's shell; modes as in command_list.h.
void do_a_shell(const std::string& command, std::string directory, char mode, const command_screen& screen);
extern std::string cmnd_def_home;  // where commands run that name no directory; empty: the current one

bool may_use_shell();

// What a choice can be besides the index of a command.
constexpr int show_all_commands = -1, no_command = -2;
constexpr int longest_fast_key = 19;
// Chooses by the first letters of a name, as soon as they fit only one. `ask` shows what has been typed and
// reads the next key.
int fast_key(const std::vector<site_command>& commands,
             const std::function<int(const std::string& typed)>& ask);

int mail_util(int result);  // returns its argument
