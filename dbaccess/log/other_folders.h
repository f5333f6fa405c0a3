// Files outside the folder in which the program works. The program follows that folder's control file only;
// the one beside such a file, if any, speaks for whoever works there.
#pragma once

#include <cstdint>
#include <string>

enum class folder_rule : std::uint8_t {
    none,
    locked,     // nobody may change the file, though the program's own folder is open
    other_log,  // its changes belong into a log that this program doesn't write
    unknown     // for lack of descriptors: try again
};

// Looked up for each file that is opened to be changed. A path without folder leads into another one only if
// it is a link; `extension` is what the driver adds to it.
folder_rule rule_beside(const std::string& path, const char* extension = "");

// Changes that no other log gets are made, since whole firms may work so. But lib/error.log tells it: once
// for each folder and run.
void tell_missing_in_log(const std::string& path, const char* extension = "");
