// Small letters, also beyond ASCII, for searches that ignore the case.
#pragma once

#include <string>
#include <string_view>

unsigned small_letter(unsigned code);              // in Unicode
std::string small_letters(std::string_view text);  // in the site's data
