// A program that may read only what it needs. Stylesheets name other files in ways that no look at their text
// can foresee, and whoever applies a colleague's would give him what only the user himself can read.
#pragma once

#include <string>
#include <vector>

// What a stylesheet may take from the directories of these files: the files that others can read, too.
// Another maker's own are among them, but not what only this user can read.
std::vector<std::string> shared_files_beside(const std::vector<std::string>& paths);

// From now on this process, and what it becomes, opens only these files, those below these directories, and
// the system's. Does nothing where the system can't do it.
void limit_reading_to(const std::vector<std::string>& paths);
