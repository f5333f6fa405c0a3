// Changes the few words of a statement that an edit is about, and leaves the rest as its author wrote it.
//
// All of these are called inside `rewrite`, and change only the text. `item` is where the statement starts,
// or a later item of a DISPLAY; it stays right through all changes of that item but its removal.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "language/keywords.h"
#include "painter/common/parse_errors.h"
#include "painter/common/text/line_store.h"
#include "painter/screen/model/model.h"
#include "painter/screen/model/screen_texts.h"

namespace painter::screen {

using painter::text_position;

// Makes all the changes or none: false, after a message, when one was refused or a line became too long.
// When the text is different afterwards, `text_changed` has been called, so all objects are new.
bool rewrite(const std::function<void()>& changes);
[[noreturn]] void refuse_change(screen_text reason);

// Reads the objects anew, in the view that is on, and asks for everything to be drawn again.
void read_unit_again(painter::error_reports reports = painter::error_reports::none);
void text_changed();  // does so, and sets `changed`

// As of the latest parse.
text_position place_of(canvas_cell object);

// --- clauses ---

// Rewrites a clause of an ACCEPT, OPTION, CONFIRM or display item, adds it, or with an empty value removes
// it. A clause without operands takes any other value, such as " ". The value of HELP, VALUE, LOG and PROMPT
// gets quotes unless it starts with one; but a HELP that is an expression is written by `replace_as_typed`.
// A confirm gets its new clauses right below its first line. Position clauses can only be removed here.
void replace(text_position item, word_id clause, std::string_view value);
void replace_as_typed(text_position item, word_id clause, std::string_view value);

// Of an option `text` is written as it is. Of a display item it has no quotes and keeps those of the source,
// where it can.
void rep_string(text_position item, std::string_view text);
void rep_expr(text_position item, std::string_view expression);

void rep_attr(text_position item, int attributes);
std::string full_attr(int attributes);  // "bold underlined "
std::string scr_attr(int attributes);   // "BU"

// The text in quotes, `preferred` unless it holds that one. A text with both kinds is refused.
std::string in_quotes(std::string_view text, char preferred = '"');

// --- positions, given as on the canvas; what the compiler wouldn't take is refused ---

// A confirm without a position gets one.
void rep_coord(text_position item, position place);
void rep_box(text_position item, position first, position opposite);
// Moves an object so that its first cell lies there; a prompt without a place of its own takes its field
// along.
void move_object(canvas_cell object, position place);

struct canvas_area {
    int top, left, bottom, right;  // from 0

    bool holds(position place) const {
        return place.row > top && place.row <= bottom + 1 && place.column > left && place.column <= right + 1;
    }
};
// Shifts every position of the unit that lies in the area.
void rep_all_coord(canvas_area area, int rows, int columns);

// --- removal ---

// Removes an ACCEPT, a box, an item of a DISPLAY, or an option with its statements.
void rem_stat(text_position item);

}  // namespace painter::screen
