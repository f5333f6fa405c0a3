// Changes the words of print items and skips. Nothing here needs a terminal. Every call ends by laying the
// text out again, and belongs inside an `edit`, which makes a whole command happen or not at all:
//
//     edit([&] { rep_attr(object, attr_bold), rep_pic(object, "zz9"); });
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "painter/report/model/model.h"
#include "painter/report/model/texts.h"

namespace painter::report {

// False when the change was refused, by `refuse` or because it would pass a limit: the reason is then on the
// message line, and text and canvas are as before. Sets `session.changed` and `session.clrs` as need be.
bool edit(const std::function<void()>& change);
// The same, but it returns the reason instead of showing it.
std::optional<std::string> refusal_of(const std::function<void()>& change);

[[noreturn]] void refuse(std::string reason);
[[noreturn]] void refuse(pnt_text reason);
[[noreturn]] void give_up();  // likewise, without a message

void relay();  // lays the text out again after a splice

// These keep the numbers of all objects.
void rep_string(canvas_cell literal, std::string_view text);
void rep_expr(canvas_cell expression, std::string_view text);
void rep_pic(canvas_cell object, std::string_view picture);  // an empty one removes the clause
void rep_attr(canvas_cell object, int attributes);
void rep_coord(canvas_cell object, int canvas_column);
void rep_skip(int number, int more_lines);

// Moves what starts at or right of a cell along its row.
void rep_cols(int row, int column, int shift);

// Takes an item out of the text, and with its only item the statement. Later rows may move up.
void rem_stat(canvas_cell object);

bool is_statement_clause(const clause& its_clause);  // NO-NEW-LINE, ON and SECTION are not their item's own

std::string full_attr(int attributes);  // "bold underlined"

}  // namespace painter::report
