// Opening files where others may put links. Such a link could make a program write, print or read for its
// maker what is closed to him. So it counts only if it was made by the user himself, by the super-user, or by
// the owner of the file or folder that it leads to. An ordinary user also follows one to a folder of the
// super-user's.
#pragma once

#include <sys/types.h>

#include <string>

// As `open`; -1 with EACCES for a link that doesn't count. Nothing is created or emptied through such a one.
// Nor is another user's pipe opened, which could keep the program waiting for ever, unless without an end
// (O_PATH).
int open_rightly_named(const std::string& path, int flags, mode_t mode = 0666);

// Does the name lead to this open file by such links only?
bool is_rightly_named(int file, const std::string& name);
