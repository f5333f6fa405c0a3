// What the system's daemons share: a file with their process id, and the option that stops them.
#pragma once

#include <string>

// Both write what goes wrong to standard error, behind the program's name, and then end the program with
// status -1.
void write_pid_file(const std::string& program, const std::string& path);
// Sends SIGTERM to the daemon whose process id is in the file, and ends the program.
[[noreturn]] void stop_daemon(const std::string& program, const std::string& path);
