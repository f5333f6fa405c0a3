// Terminal descriptions as source text, in terminfo's notation with the system's own capability names.
#pragma once

#include <string>
#include <vector>

#include "curses/terminfo.h"

// Reads all entries of a source text. `complaints` gets one line for everything that isn't understood;
// the entries are complete only when it stays empty. An entry may take what it lacks from an earlier one
// (use=NAME).
std::vector<terminfo_file> parse_terminfo(std::string_view source, std::vector<std::string>& complaints);

std::string terminfo_source(const terminfo_file& description);

// The names under which an entry is found: all but the last, which is its description, when there are
// several.
std::vector<std::string> terminal_names(const terminfo_file& description);
