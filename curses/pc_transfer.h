// A file for the user's PC, which his terminal emulator takes out of the terminal's output.
#pragma once

#include <unistd.h>

#include <string>
#include <string_view>

#include "lib/descriptor.h"

// The caller has given the terminal up, and draws it anew afterwards. False with `errno` set.
inline bool transfer_to_pc(const std::string& name, std::string_view content) {
    return write_all(STDOUT_FILENO, "\33dP" + name + '\r') && write_all(STDOUT_FILENO, content) &&
           write_all(STDOUT_FILENO, "\24");
}
