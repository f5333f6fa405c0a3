// A moment as an enquiry's text has it.
#pragma once

#include <cstdint>
#include <string>

// Of seconds since 1970 in local time. It counts by the calendar, whatever the years and months of the site.
std::string timestamp_literal(std::int64_t moment);
