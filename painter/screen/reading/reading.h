// What the readers of a unit's header, statements and expressions share. The outline says where everything
// stands; the readers take from it what the canvas and the forms need.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "lib/values/column_type.h"
#include "painter/common/text/items.h"
#include "painter/screen/model/model.h"

namespace painter::screen {

// --- words ---

void report_at(painter::text_position word_start, int compile_error);

int word_index(const painter::outline& text,
               painter::text_position start);  // of the first word from there on
std::string source_words(const painter::outline& text, painter::text_span span);
std::optional<std::string> literal_text(const painter::outline& text, painter::text_span span);

// A row or column. A computed one is taken as the number that it starts with, at least 1. None when it holds
// a string or a fraction.
std::optional<int> get_coord(const painter::outline& text, painter::text_span value);

// --- expressions ---

struct shown_expression {
    int terms = 0;  // 0 for a literal text
    field_desc desc = 0;
    column_type type = column_type::numeric;
    bool valid = false;
    bool has_undefined_field = false;
};
// Reads the one that starts there. IN is an operator only where it can't start the clause IN COLUMN.
shown_expression getexpr(const pnt_screen& unit, painter::text_position start, bool in_is_operator);

// --- units ---

// Reads the name of a unit and its header. None, after an error, when it has no name.
enum class header_pass { listing, painting };
std::optional<pnt_screen> read_header(const painter::outline& text, int unit_index, header_pass pass);

// Also sets the unit's first detail row.
unit_objects read_objects(const painter::outline& text, int unit_index, pnt_screen& unit);

// --- clauses ---

// Takes what the clause says about attributes, flags, texts and conditions into the item; false for other
// clauses.
bool read_value_clause(const painter::outline& text, const painter::clause& clause, pnt_item& item);

// Reports what is wrong with the clauses of an ACCEPT or an OPTION.
void check_clauses(const painter::outline& text, word_id statement, const painter::item& item);

}  // namespace painter::screen
