// The SELECT compiler as other statements call it.
#pragma once

#include <string_view>

#include "compiler/output/emission.h"

// Compiles the SELECT whose keyword is the current word and returns its select_rec. `owner` is the name text
// of the screen that it belongs to.
code_link parse_select(bool implicit_update, bool in_parentheses, code_link union_head, code_link owner);
extern code_link current_select;  // the one whose columns names may mean
// Where put_aggr enters an aggregate: -1 while a select list is compiled, else the latest aggregate of the
// section whose statements are compiled (0 none), from which its others follow.
extern std::int32_t aggr_context;

void conv_primary();                          // starts the SELECT that reads a screen's PRIMARY object
bool conv_primary_when(bool with_condition);  // false when there is no such SELECT
void finish_conv_primary();

int put_sel_field(std::string_view name);
code_link put_aggr(word_id function, bool distinct, code_link argument);
code_link resolve_select_field(std::string_view name, bool allow_unselected);
bool was_field_selected(code_link select, code_link object, code_link field);
code_link add_object(std::string_view name, int flag);
code_link add_field(code_link from, std::string_view name);
