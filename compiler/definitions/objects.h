// Objects, the files and tables that a program uses: their records, fields and keys.
#pragma once

#include <string_view>

#include "compiler/output/emission.h"

// The object of that name, of the program or loaded from the dictionary. 0 when there is none; that is then
// reported and the statement skipped.
code_link getobject(std::string_view name);
code_link find_program_object(std::string_view name);  // one that the program has already, without a report

// Links a dictionary object's fields, all of them or those that the program uses. Does nothing for an object
// that has links.
void loadfields(code_link object, bool all_fields);
// Whether the object's record holds the field.
bool in_object(code_link object, code_link field);
// The field of that name in the object's record, also where the routine has its own; 0 when there is none.
code_link field_in_record(code_link object, std::string_view name);
bool holds_name(code_link object, std::string_view name);  // the same question, which enters no field

// Warnings of fields that the routine hides by its own of their names, one for each of these.
enum class record_use { found_by_key, other, selected };
void warn_of_hidden_field(code_link own, record_use use);
void warn_of_hidden_fields(code_link object, record_use use,
                           code_link select = 0);  // that brings its records
// A record that was found by the routine's fields has their values, which then hide nothing.
void note_key_values(code_link object, code_link values);
void forget_key_value(code_link own);                  // once the routine has changed it
void warn_of_hidden_key(code_link object, int index);  // whose fields say which record is sought
// SET with a star takes no field of the routine. What it names by the object's prefix it has copied by
// itself, which is known at its end.
void note_record_copy(code_link object);
void note_prefixed_field(code_link object, std::string_view name);
void warn_of_hidden_copies();

void note_opened_by_name(code_link object);  // so that its definition needs no FILE
void check_file_names();                     // warns of objects that are used and have neither

code_link find_key(code_link object, int number);  // key_rec, 0 when there is none

inline char file_type(code_link object) {
    return static_cast<char>(get_code(object, object_rec::o_filtype));
}
// Whether the object's file is of one of these types.
inline bool has_file_type(code_link object, std::string_view letters) {
    return file_type(object) != 0 && letters.find(file_type(object)) != letters.npos;
}
inline void add_object_flags(code_link object, int flags) {
    put_code(object, object_rec::o_flags, get_code(object, object_rec::o_flags) | flags);
}
