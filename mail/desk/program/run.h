// The beginning and the end of a run of zormail.
#pragma once

#include <string>

extern std::string whoami;  // the program's name, in messages, the profile and the session table

void start_without_screen();
// Knows the user, takes the terminal, logs on to his mail daemon, and reads his defaults and folders.
void start_with_screen();

[[noreturn]] void end_mail_program(int status);  // `tidy_up`
