// A date, a time or both as an enquiry's text has it.
#pragma once

#include <cstdint>
#include <string>

#include "lib/values/column_type.h"

// Names the whole moment: the enquiry may run next year, or where days come in another order. One with both
// is in seconds since 1970 in local time, and counts by the calendar, whatever the years and months of the
// site.
std::string moment_literal(std::int64_t value, column_type type);
