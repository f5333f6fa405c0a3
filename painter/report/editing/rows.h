// Adding and deleting print items and rows in such a way that all other rows keep their places. Like the
// rewriter's, these calls belong inside an `edit`.
#pragma once

#include <optional>
#include <string_view>

#include "painter/report/editing/rewriter.h"

namespace painter::report {

// When no row above is in use, only the user can say where a statement goes: behind this many lines of the
// text. The command loop sets it to `whichline`.
extern std::optional<int> (*choose_line)();

// Refuses when there is no room for another object of that kind. A dialog calls it before it asks anything.
void need_room_for(object_kind kind);

// Writes a print item for a cell: the value, its column, and the clauses when there are any ("pic zz9 bold").
// Returns the new object.
canvas_cell add_item(int row, int column, std::string_view value, std::string_view clauses = {});

void delete_item(canvas_cell object);  // a row that it leaves empty becomes a skip

void remline(int row);  // with all that stands on it
enum class side { above, below };
void ins_line(int row, side where, int count);

}  // namespace painter::report
