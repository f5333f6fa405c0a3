// The start and the end of every run of the print manager.
#pragma once

#include <string>

inline constexpr int status_failed = -1, status_usage = -2;

// Before anything else, so that a mistake in the command line can be told and end the program.
void install_program(const char* program_path);

struct manager_options {
    bool without_screen = false;
    std::string directory = {};       // of the reports, whatever the environment says; may be HOST:PATH
    std::string backing_screen = {};  // a dump of the caller's screen, which stays in the background
    bool choose_directory = false;    // among those that the environment names
};
// Reads the site's and the user's settings and enters the report directory, or ends the program.
void startup(const manager_options& options);
