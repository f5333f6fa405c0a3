// Layouts of objects straight from the open dictionaries, for tools that have no compiled program.
#pragma once

#include <string>
#include <string_view>

#include "dbaccess/object_info.h"

// The names of objects and fields that are kept only for the files of earlier versions begin with this.
inline constexpr char old_version_mark = '~';

enum class layout_fault {
    none,
    no_object,
    record_size,  // not from 1 to io_max_record
    record,       // a field is missing or unsound, or an earlier dictionary has it in another form
    no_keys,      // of an indexed or in-memory file
    keys,         // a key names a field that the dictionary doesn't have
    key_field,    // or one that is not in the record
};

// A field is named by its number in the object's dictionary; its name lives as long as the program. Keys end
// before the first that only a database keeps. `gen_ob_kd` and `io_gen_ob` of system_files.h take the layout.
struct dictionary_layout {
    layout_fault fault = layout_fault::none;
    std::string faulty_field;  // of layout_fault::key_field
    int dictionary = -1;       // the first that has the object
    object_layout layout;
};

// Leaves the object's record in `dict.obj`.
dictionary_layout gen_ob_dict(std::string_view name);

// Whether records of the one are good for the other: a field that only shows its values in another way, or
// under another name, changes nothing.
bool has_same_record(const object_layout& old, const object_layout& object);

// Reads an object's record into `dict.obj`, waiting a moment for one that is being entered. The dictionary
// that has it, or -1.
int get_object_named(std::string_view name);
// Reads the field of that number into `dict.fld`.
bool get_field_numbered(int dictionary, int number);
// The flags of a key_rec for those of a dict_key.
int key_flags_from_dict(int flags);
