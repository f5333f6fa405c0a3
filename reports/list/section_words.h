// The parts of the list section's parser. A statement's function is called behind its keyword. What reports
// an error also skips the rest of the statement, and gives null or false.
#pragma once

#include <optional>

#include "compiler/clauses.h"
#include "language/scanner.h"
#include "reports/list/list_columns.h"
#include "reports/list/list_texts.h"

// --- words (section_words.cpp) ---

word_id take_any_word();  // also one that ends a statement
bool at_statement_end();
bool skip_statement();
bool reject(int compile_error);
bool reject(list_text text);

// The next word as a whole number from 1 to `highest`.
std::optional<int> read_count(int highest);

bool is_column_name();  // the current word could be one
const list_column* known_column(std::string_view name);
list_column* getfield();     // the current word and its subscript
list_column* read_column();  // the next word and its subscript
bool getset(field_set& set);

// [IS] and a picture for a value of that kind.
bool read_picture(shown_form& shown, bool numeric);

// --- statements ---

void title_statement();  // heading_statements.cpp
void label_statement();

void total_statement();  // total_statements.cpp
void subtotal_statement();
bool read_breaks(list_column& column);  // WITH BREAKS ON ... WITHIN ...

void set_statement();  // calculations.cpp
void if_statement();
