// Names of files that stand in no program or setting, but come from data, a list of files or the user.
#pragma once

#include <string>
#include <string_view>

// Such a name, or a part of it, as a text that `swap_environ` leaves as it is: a colleague may have chosen it
// so that it would lead to another file. Where it begins the whole name, a variable or host counts at its
// beginning, as in the folders that programs keep among their settings.
std::string as_it_stands(std::string_view value, bool begins_name);
