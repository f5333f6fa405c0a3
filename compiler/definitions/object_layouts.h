// How objects are put together: their buffers, fields and keys, and what the dictionary says of them.
#pragma once

#include <string_view>

#include "compiler/output/emission.h"

code_link new_object(std::string_view name);  // a program object without anything but its name
void set_record_buffer(code_link object, int record_size);

// Adds a field to the object's record.
code_link link_field(code_link object, code_link field, int offset);
code_link add_key(code_link object, int number, int flags);
code_link add_key_part(code_link key, code_link field, bool descending);

void obj_from_dict(code_link object);  // from the dictionary record in `dict.obj`
void load_dict_keys(code_link object);

inline int dictionary_of(code_link object) {
    return static_cast<std::int16_t>(get_code(object, object_rec::o_dictno));
}
// Finds an object in the dictionaries and leaves its record in `dict.obj`; -1 when none has it.
int find_dictionary_object(std::string_view name);
