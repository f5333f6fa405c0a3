// Names in the dictionary may hold "-" and "%", which are operators in SQL: there they read "_" and "^".
#pragma once

#include <string>
#include <string_view>

std::string map_to_sql_name(std::string_view name);
// Takes the first 30 characters. Backslashes, with which clients guard a "_" in patterns, are left out.
std::string map_to_hyphens(std::string_view name);
std::string map_to_underscores(std::string_view name);  // for one that has them in the dictionary, too

// What follows an array's name for one element, from 1: "#03" for the third of twelve.
std::string sub_suffix(int element, int elements);
