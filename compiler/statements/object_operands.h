// The objects and fields that database statements name.
#pragma once

#include <string_view>

#include "compiler/output/emission.h"

// The object that the next word names; 0 after an error that skipped the statement.
code_link read_object();
void require_file_type(code_link object, std::string_view letters);

// What a statement is about: an object, or some fields of it (GET name town FROM customer).
struct object_operand {
    code_link object = 0;  // 0 after an error that skipped the statement
    code_link fields = 0;  // list of field_use_rec
};
object_operand read_object_or_fields(word_id preposition);

// The field that the current word names, which must be one of the object's; 0 after an error that skipped the
// statement.
code_link field_of_object(code_link object);
// The fields behind LEAVING, as a fldlist_rec list. False after an error that skipped the statement.
bool read_leaving_fields(code_link object, std::uint8_t* head);
