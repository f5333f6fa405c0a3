// The start that zorspl and zorapi share: the command line, the display, the user, and the record of the main
// program, which is not yet loaded.
#pragma once

#include <string>
#include <vector>

#include "runtime/options.h"
#include "runtime/program/program_state.h"

// Options that one of the two acts on, and the other accepts.
struct start_options {
    bool logs_keys = false;   // -l
    std::string screen_file;  // -i; empty in batch
    bool verbose = false;     // -v
    int debug_level = 0;      // -x
};
extern start_options started_with;

// `options` and `usage_lines` are the program's own, beside the common ones.
main_program& start_run(int argc, char** argv, std::vector<option> options = {}, const char* usage_lines = "");
[[noreturn]] void show_usage();
