// Files outside the folder in which the program works. The program follows that folder's control file only;
// the one beside such a file, if any, speaks for whoever works there.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

enum class folder_rule : std::uint8_t {
    none,
    locked,     // nobody may change the file, though the program's own folder is open
    other_log,  // its changes belong into a log that this program doesn't write
    unknown     // for lack of descriptors: try again
};

// What the driver adds to a path.
inline const char* extension_of(char file_type) {
    return file_type == 'I' ? ".idx" : "";
}

// Looked up for each file that is opened to be changed. A path without folder leads into another one only if
// it is a link. `free_one` gives up a descriptor for the control file; false when there is none.
folder_rule rule_beside(const std::string& path, char file_type, const std::function<bool()>& free_one = {});

// Before the file is changed: 0, or the error number of the refusal. Changes that no other log gets are made,
// since whole firms may work so. But lib/error.log tells it: once for each folder and run.
int refusal_beside(folder_rule rule, const std::string& path, char file_type);
