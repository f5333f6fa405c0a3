// A program that may read only what it needs. Stylesheets name other files in ways that no look at their text
// can foresee, and whoever applies a colleague's would give him what only the user himself can read.
#pragma once

#include <string>
#include <vector>

#include "lib/held_file.h"

class reading_limits {
  public:
    reading_limits();

    void allow(int file);  // or all below a directory
    void allow(const std::string& path) { allow(held_file(path).file.get()); }
    // What a stylesheet may take from the directories of these: the files that others can read, too.
    void allow_shared_files_beside(const std::vector<held_file>& texts);

    // From now on this process, and what it becomes, opens only these files and the system's. Does nothing
    // where the system can't do it.
    void set() const;

  private:
    file_descriptor rules;
};
