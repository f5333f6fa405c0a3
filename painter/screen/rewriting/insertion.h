// Where new statements go in the unit being painted. For use inside `rewrite`.
#pragma once

#include "painter/screen/rewriting/rewriter.h"

namespace painter::screen {

// Add whole lines, each with its line feed, as the last statements of a section, which is made when the unit
// lacks it. They return where the first new statement starts, for `replace` and its kin.
// In the detail section they go before the confirm. A procedure has only that section: both put them there.
text_position end_detail(std::string_view lines);
text_position end_before(std::string_view lines);

// "@5,10" for row 4 and column 9. A position that the compiler wouldn't take is refused.
std::string make_coord(int row, int column);
// The same for a place on the canvas, less the unit's origin.
std::string coord_of(position place);
inline position cursor_position() {
    return {cursor.row + 1, cursor.col + 1};
}

}  // namespace painter::screen
