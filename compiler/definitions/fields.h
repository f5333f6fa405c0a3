// The fields that a program knows: those it defines, a routine's own, and those of the dictionary, which
// enter the program with the first reference.
#pragma once

#include <string_view>
#include <vector>

#include "compiler/output/emission.h"
#include "lib/values/column_type.h"
#include "lib/values/pictures.h"

// A field by name; 0 when the program doesn't know it (yet).
code_link getcache(std::string_view name);
bool is_field(std::string_view name);  // also one of the dictionary; an object prefix is ignored

// The field that a statement refers to, with storage and with its kind added to `shape`. 0 after an error
// that was reported. `object` receives the object that the name's prefix names, else 0; without it a prefix
// is an error.
code_link get_fld(std::string_view name, code_link* object = nullptr);
void note_field_format(code_link field);  // adds the field's kind to `shape`
void get_fld_drill(code_link field);      // fetches its drill-back text from the dictionary

// Defines a field from the clauses that follow its name; a local one belongs to the routine being compiled,
// whose list the caller keeps.
code_link fld_definition(std::string_view name, bool local);

field_desc default_desc(column_type type);  // of a field that has a type and no picture

// PICTURE; the current word is the keyword. A picture that is computed at run time goes into `operand` as a
// chain. Without an operand only a picture that a field can be stored by is accepted.
enum picture_kind { picture_error = -1, picture_plain = 0, picture_edited = 1, picture_expression = 2 };
picture_kind dopic(picture_form& form, std::uint8_t* operand);

// Local fields are found while their routine is compiled.
void open_local_fields(code_link routine);     // 0 when it ends
code_link local_field(std::string_view name);  // the routine's own field of that name, else 0
std::vector<code_link> local_fields();

// While one lives, names are those of the program and of its records, whatever the routine's own fields hide.
class names_of_program {
    code_link routine;

  public:
    names_of_program();
    ~names_of_program();
    names_of_program(const names_of_program&) = delete;
    names_of_program& operator=(const names_of_program&) = delete;
};

void give_storage(code_link field);  // to a field of the program or a routine, unless it has some

void enter_field(code_link field);  // adds it to the program's list and to those that getcache finds

inline std::string_view name_of_field(code_link field) {
    return code_text(get_code(field, field_rec::f_name));
}

inline int dictionary_of_field(code_link field) {
    return static_cast<std::int16_t>(get_code(field, field_rec::f_dictno));
}
