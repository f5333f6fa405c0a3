// The listing of a unit for the printer.
#pragma once

#include <string>
#include <string_view>

namespace painter::screen {

// Writes the lines into a new spool file, and tells the user its name or the failure.
void spool_listing(std::string_view text, const std::string& source);  // no more open than that

}  // namespace painter::screen
