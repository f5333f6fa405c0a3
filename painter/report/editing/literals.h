// Typing into literal texts, and exchanging items. Like the rewriter's, these calls belong inside an `edit`.
#pragma once

#include <string_view>

#include "painter/report/editing/rewriter.h"

namespace painter::report {

// Types one character into a cell: into the literal there or beside it, which may join two, or as a new one.
// With a count above 1 that is a repeated character.
void put_char(int row, int column, std::string_view character, int count = 1);
void del_one(int row, int column);  // the character of a literal

// Gives a literal another text in place, as much of it as there is room for. Returns how much that was.
std::size_t retype(canvas_cell literal, std::string_view text);
void retype_repeated(canvas_cell literal, std::string_view character, int count);

// Of two literals that are joined, one that was typed since this call gives way to an older one.
void forget_new_literals();

// Neighbours keep the gap between them; other items of a row just exchange their columns.
void put_swap(canvas_cell first, canvas_cell second);

}  // namespace painter::report
