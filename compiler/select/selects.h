// The SELECT compiler as other statements and programs call it. What it writes is described with select_rec
// in lib/table/table_format.h; how names are looked up is the program's policy (select_policy.h).
#pragma once

#include <string_view>

#include "compiler/output/emission.h"

// Compiles the SELECT whose keyword is the current word and returns its select_rec, also after errors.
// `implicit_update` makes a plain SELECT of whole records FOR UPDATE; `in_parentheses` says that "(" stood
// before the keyword; `union_head` is 0 unless this is a later branch; `owner` is the name text of the screen
// that it belongs to.
code_link parse_select(bool implicit_update, bool in_parentheses, code_link union_head, code_link owner);
extern code_link current_select;  // the one whose columns names may mean
// Where put_aggr enters an aggregate: -1 while a select list is compiled, else the latest aggregate of the
// section whose statements are compiled (0 none), from which its others follow.
extern std::int32_t aggr_context;

void conv_primary();                          // starts the SELECT that reads a screen's PRIMARY object
bool conv_primary_when(bool with_condition);  // false when there is no such SELECT
void finish_conv_primary();
// Whether all rows have the value of the routine's field in the column of its name.
bool select_gives_value_of(code_link select, code_link own);

// For the expressions of the current SELECT.
int put_sel_field(
    std::string_view name);  // pushes a column: 0, or 1 after an error that skipped the statement
code_link put_aggr(word_id function, bool distinct, code_link argument);

// The current SELECT's sel_from_rec or sel_item_rec for a name, a new one if need be. 0 after an error that
// was reported. `from` is 0 when the name had no object prefix.
code_link add_object(std::string_view name);
code_link add_field(code_link from, std::string_view name);
code_link add_column(std::string_view name);  // the item of a name with or without a prefix
// The item that GROUP BY, ORDER BY, BEFORE or AFTER means by a name; 0 after an error.
code_link resolve_select_field(std::string_view name, bool allow_unselected);

// Whether the rows of a SELECT deliver the field; from that object, unless `object` is 0.
bool was_field_selected(code_link select, code_link object, code_link field);
// Whether it is a column of the SELECT's objects that the rows don't deliver, and no value of the program's.
bool leaves_out(code_link select, code_link field);
