// Comparing texts without regard to the case of the letters A to Z.
#pragma once

#include <string>
#include <string_view>

#include "lib/ascii.h"
#include "lib/letter_case.h"

int strcmp_cis(std::string_view a, std::string_view b);
bool equal_cis(std::string_view a, std::string_view b);
bool begins_cis(std::string_view text, std::string_view start);
bool find_string(std::string_view text, std::string_view pattern);  // whether it occurs
