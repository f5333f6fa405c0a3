// Expressions of the list section: the language's, over the list's columns and their totals.
#pragma once

#include <cstdint>
#include <string>

#include "compiler/output/emission.h"
#include "reports/list/list_columns.h"

struct list_expression {
    code_link chain = 0;
};

void start_expressions();

// Each compiles the words that follow; false after an error, which has skipped the statement.
bool read_value(list_expression& value, column_type target = column_type::none);  // `shape` tells its kind
bool read_condition(list_expression& condition);
bool read_shown_expression(list_expression& value, shown_form& shown);  // with the form that suits it

// At a break it would be one of the sum so far.
bool is_share_of_total(code_link chain);

// Null unless the chain pushes a column's value and does nothing else.
const list_column* only_column_of(code_link chain);

// For the value compiled last: a number is signed, and has a digit to spare.
shown_form form_of_value(field_desc storage_kind);

void push_value(const list_expression& value, const std::uint8_t* record);  // as the stack's only entry
bool holds(const list_expression& condition, const std::uint8_t* record);
std::string shown_text(const list_expression& value, const shown_form& shown, const std::uint8_t* record);
