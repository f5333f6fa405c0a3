// Names of files that stand in no program or setting, but come from data, a list of files or the user.
#pragma once

#include <string>
#include <string_view>

// Such a name as a text that `swap_environ` leaves as it is: a colleague may have chosen it so that it would
// lead to another file. But a host counts, and a variable before a slash, as in the folders that programs
// keep among their settings: no file's name has one.
std::string as_it_stands(std::string_view name);
// A part of a name. `is_folder`: a variable at its beginning counts.
std::string part_as_it_stands(std::string_view part, bool is_folder);
std::string as_given(std::string_view text);  // the name that has become such a text
// The beginning of a name, out of a program's text: a variable at its end, as in "bill_$SHOP", doesn't go on in
// the value behind it.
std::string with_closed_variable(std::string_view beginning);
bool is_in_plain_name(char c);  // of a variable without brackets
