// Fields as the built-in functions get them.
#pragma once

#include "runtime/functions/functions.h"

// For `fn_hooks`. In a SELECT, a function is given an item of the selection instead of a field.
field_argument get_fld_info(std::uint32_t reference, bool of_row);
