// Where the SELECT of 4GL programs and that of SQL statements differ: how names become records, and which
// forms the language has. A program with other rules than the 4GL's sets `select_rules` before it compiles.
#pragma once

#include <string_view>
#include <vector>

#include "compiler/definitions/objects.h"

// Look-ups report their errors and then return 0.
struct select_policy {
    code_link (*find_object)(std::string_view name);
    code_link (*find_field)(std::string_view name, code_link* prefix_object);  // as get_fld
    void (*load_fields)(code_link object);                                     // links all that it has

    // Makes the field of a computed column, of the kind that `shape` has. With it, expressions may have any
    // new name or none, and a column may be selected twice; without it they are assigned to existing fields.
    code_link (*define_column)(std::string_view name) = nullptr;
    // Makes an object record for a table under another name. Without it, FROM takes no aliases.
    code_link (*define_alias)(std::string_view alias, std::string_view table) = nullptr;
    bool (*holds)(code_link object, code_link field) = in_object;
    // The columns that a field gives when its object is selected whole.
    std::vector<code_link> (*columns_of)(code_link field) = [](code_link field) {
        return std::vector{field};
    };
    // Reads ON INDEX from the word INDEX on and returns the key's number. Without it there is no such clause.
    int (*read_index)(code_link object) = nullptr;
    // Told of each object that is read, and again if that is with locks.
    void (*note_read)(code_link object, bool locked) = nullptr;
    bool (*traces)() = nullptr;                // whether joins and ranges are listed among the reports
    bool (*has_function)(int code) = nullptr;  // at run time. Without it, those that programs have

    // A name behind ":", or one that no ordinary object of the FROM list holds, is a field of the program.
    // Otherwise there are no such fields, and a name without a prefix may mean that of a NO-JOINS object.
    bool host_fields = false;
    // Expressions know modes, IF-THEN-ELSE and translated texts, and keep the type of a date or time literal.
    bool program_values = false;
};

extern const select_policy program_selects;
extern const select_policy* select_rules;
