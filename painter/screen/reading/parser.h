// Reads a source into the list of its units, and the text of one unit into objects on the canvas.
#pragma once

#include <string>
#include <string_view>

#include "lib/values/column_type.h"
#include "painter/common/parse_errors.h"
#include "painter/screen/model/model.h"

namespace painter::screen {

using painter::error_reports;

// Lists the units, objects and fields of a whole source afresh; `curr_scr` becomes null. Errors are reported;
// false after the warning about them. The reader's language and macros are the caller's to set up before.
bool init_parse(std::string_view source, error_reports reports = error_reports::then_ask);

// Reads `atext`, the text of `curr_scr`, into `painted` and onto an emptied canvas; while `second` is set it
// is added to the background instead. False when the unit has no name or the user declines.
bool parse(error_reports reports);

// Where the statement of an object starts in the text as it is now, and what it says. The text may have
// changed since the last parse, as long as no object was added or removed. Sets `st_line` and `st_col`; null,
// after "Error: Can't Find Statement", when it isn't there. The result holds until the next call.
const pnt_item* find(canvas_cell object);
extern int st_line, st_col;  // from 0

// After `find`: the first line behind the statements that belong to the object, for the editor.
int end_edit();

// An expression that the user typed.
struct typed_expression {
    int terms = 0;        // 0 when it is empty or only a string
    bool whole = false;   // it has no error, and nothing follows it
    field_desc desc = 0;  // of its value
    column_type type = column_type::numeric;
};
typed_expression read_typed_expression(std::string_view text);

}  // namespace painter::screen
