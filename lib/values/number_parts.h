// How the digits of a number are parted.
#pragma once

#include <string_view>

// Whether commas or blanks stand between digits where they part no thousands: "12,50" and "10 12" mean other
// numbers than the 1250 and 1012 that `get_num` reads.
bool has_odd_parts(std::string_view number);
