// The clauses that say how a statement reaches a record of an object: ON INDEX, KEY IS, NEXT and PREV with
// SAME and DIFFERENT. They fill an index_spec, in this order: its object, init_index, the clauses, fin_index.
#pragma once

#include <vector>

#include "compiler/output/emission.h"

void init_index(std::uint8_t* spec);
code_link new_index_spec(code_link object);  // in the code area, ready for the clauses
// A look-up only tells whether a record is there, so it reads one field.
void read_one_key_field(std::uint8_t* spec);
// Each starts with its keyword as the current word. 0, or -1 after an error that skipped the clause.
int on_index(std::uint8_t* spec);
int keyis(std::uint8_t* spec);
// `fields` receives the fields that SAME or DIFFERENT names, for fin_index.
int get_direct(std::uint8_t* spec, std::vector<code_link>& fields);
void get_same_fields(std::uint8_t* spec, std::vector<code_link>& fields);  // from SAME or DIFFERENT on
int fin_index(std::uint8_t* spec, const std::vector<code_link>& fields);

// The last field that the clauses have chosen of their key, which may be less than all of it.
code_link last_key_field(const std::uint8_t* spec);

// ON ERROR [codes] statements [ELSE statements] END-ON behind an operation; the current word is ON.
enum class error_codes { none, in_database_operation, in_update };
void on_error(code_link operation, bool else_allowed, error_codes codes);
// Either of the two, whichever the word behind ON says.
void on_clause(code_link operation, std::uint8_t* spec);
