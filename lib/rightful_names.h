// Opening files where others may put links. Such a link could make a program write, print or read for its
// maker what is closed to him. So it counts only if it was made by the user himself, by the super-user, or by
// the owner of the file or folder that it leads to. To read, an ordinary user also follows one to a folder of
// the super-user's, for what belongs there to him or to the link's maker. His own, where others may write,
// leads him only to what they can get at, too.
#pragma once

#include <sys/types.h>

#include <string>

#include "lib/descriptor.h"

// As `open`; -1 with EACCES for a link that doesn't count. Nothing is created or emptied through such a one.
// Nor is another user's pipe opened, which could keep the program waiting for ever, unless as a place
// (O_PATH); nor, for writing, his terminal or other device. With O_NOFOLLOW, a link at the end fails as it
// does there. A place that will be written to is opened as such, too: O_PATH | O_RDWR.
int open_rightly_named(const std::string& path, int flags, mode_t mode = 0666);
bool is_strangers_pipe(int file);  // unless this program got it as its input or output

// Never a link, a device or a pipe: EINVAL for these, or the system's reason.
file_descriptor open_regular(const std::string& path, int flags, mode_t mode = 0600);

// The folder that holds the last name of a path, for calls that take both: they follow no link at the end,
// but `unlink` and the like would follow any before it. No folder, with `errno`, when such a link doesn't
// count.
struct rightful_place {
    file_descriptor folder;
    std::string name;

    explicit rightful_place(const std::string& path);
};
int unlink_rightly_named(const std::string& path);
int rename_rightly_named(const std::string& from, const std::string& to);
int rename_to_free_name(const std::string& from, const std::string& to);  // EEXIST where there is a file

// As `chdir`. Every name that a program uses from then on may lead into the new folder.
int chdir_rightly_named(const std::string& path);
// For a name that anybody may have written. Links count, but none to the folders of a process, where its user
// can have mounted files of others under new names.
int chdir_by_outside_name(const std::string& path);

// Does the name lead to this open file by such links only?
bool is_rightly_named(int file, const std::string& name);
