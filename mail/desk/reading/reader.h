// The reader: the current subject on a screen of its own, page by page, with the commands for it.
#pragma once

#include <functional>

// The subjects that the reader goes through.
struct subject_walk {
    // Makes the next (1) or the previous (-1) one current, passing over deleted ones. False when there is
    // none.
    std::function<bool(int direction)> step;
    std::function<void()> changed = [] {};  // the current one was edited
};

// The folder is loaded anew afterwards.
void do_read_mailfile(const subject_walk& walk);
void do_read_subject();    // walks through the open folder
void read_first_unread();  // the start with -r
