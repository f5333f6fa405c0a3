// The fields that a program knows: those it defines, a routine's own, and those of the dictionary, which
// enter the program with the first reference.
#pragma once

#include <string_view>

#include "compiler/emission.h"
#include "lib/pictures.h"

// A field by name; 0 when the program doesn't know it (yet).
code_link getcache(std::string_view name);
bool is_field(std::string_view name);  // also one of the dictionary; an object prefix is ignored

// The field that a statement refers to, with storage and with its kind added to `shape`. 0 after an error
// that was reported. `object` receives the object that the name's prefix names, else 0; without it a prefix
// is an error.
code_link get_fld(std::string_view name, code_link* object = nullptr);
void note_field_format(code_link field);  // adds the field's kind to `shape`
void get_fld_drill(code_link field);      // fetches its drill-back text from the dictionary

// Defines a field from the clauses that follow; a local one belongs to the current routine.
code_link fld_definition(std::string_view name, bool local);

// PICTURE; the current word is the keyword. An expression goes into `operand` as a chain, where there is one.
enum picture_kind { picture_error = -1, picture_plain = 0, picture_edited = 1, picture_expression = 2 };
picture_kind dopic(picture_form& form, std::uint8_t* operand);

int dispsize(field_desc desc, char type);  // columns that a value takes on the screen
