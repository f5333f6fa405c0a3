// A file for the user's PC, which his terminal emulator takes out of the terminal's output. Reports and mail
// come from others: nothing in them may end the transfer, since the terminal would obey what follows. A plain
// one takes nothing out and obeys all.
#pragma once

#include <unistd.h>

#include <string>
#include <string_view>

#include "curses/extras.h"
#include "lib/ascii.h"
#include "lib/descriptor.h"
#include "lib/terminal_text.h"

// The caller has given the terminal up, and draws it anew afterwards. False with `errno` set.
inline bool transfer_to_pc(std::string name, std::string content) {
    constexpr char end_mark = '\24';
    std::erase_if(name, is_below_blank);
    std::erase(content, end_mark);
    if (zorterm_version() == 0) {
        name = terminal_text(name);
        content = terminal_lines(content);
    }
    return write_all(STDOUT_FILENO, "\33dP" + name + '\r') && write_all(STDOUT_FILENO, content) &&
           write_all(STDOUT_FILENO, {&end_mark, 1});
}
