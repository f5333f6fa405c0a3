// The site's list of commands for the command window: the file lib/zorcmnd, or the one that ZORCMND names.
#pragma once

#include <istream>
#include <string>
#include <vector>

struct site_command {
    std::string label;         // '&' marks its hot letter
    std::string command = {};  // a shell line; empty: the user's shell
    std::string directory = {};
    char mode = 0;  // 'W' or 'C' page by page, 'X' in a terminal of its own, 'Y' that through zorexec
    std::string help = {};
};

// Those that a user of this level may see. A line is LABEL|COMMAND|LEVEL|DIRECTORY|MODE|HELP, or the same
// with '~'.
std::vector<site_command> read_commands(std::istream& lines, int level);
// The same from the site's file. None, after a message, when it can't be opened.
std::vector<site_command> load_cmnd();
