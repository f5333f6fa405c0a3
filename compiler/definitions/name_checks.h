// Checks of names and type letters in definitions.
#pragma once

#include <string>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

enum name_fault { name_good = 0, name_empty, name_bad_character, name_no_letter, name_taken };

// Turns the name to lower case and says what is wrong with it; `name_taken` is a keyword, a date
// or a time.
int checkname(std::string& name);
bool checktype(column_type type, field_desc desc);
