// Small letters, also beyond ASCII, for searches that ignore the case.
#pragma once

#include <string>
#include <string_view>

unsigned small_letter(unsigned code);              // in Unicode
std::string small_letters(std::string_view text);  // in the site's data

// Below 0 for a name that sorts before these first letters, 0 for one that begins with them.
int compare_beginning(std::string_view name, std::string_view letters);
