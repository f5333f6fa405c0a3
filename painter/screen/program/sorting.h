// Puts the statements of the painted unit into the order in which they stand on the screen.
#pragma once

#include <string>

#include "language/keywords.h"

namespace painter::screen {

enum class sort_order { by_row, by_column };

// The text of the unit, as last parsed, with the statements of this kind sorted in its detail section, and
// displays and boxes by row in its BEFORE section. A statement takes along all that follows it up to the next
// one that is sorted. Nothing leaves or enters a block or an #if.
std::string sorted_text(word_id kind, sort_order order);

}  // namespace painter::screen
