// The fields that a source defines itself, in FIELD statements, LOCAL clauses and the records of its objects,
// and the look-up of a field among these and in the dictionaries.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

namespace painter {

inline constexpr std::size_t name_length = 30;  // what follows does not count

struct pnt_calc_field {
    std::string name;
    field_desc desc = 0;
    column_type type = column_type::none;
    int occurs = 1;
    int line = 0;       // in the source; 0 for the fields of a record
    bool like = false;  // described by a field of the dictionary

    // TYPE MONEY compiles to a plain number: only a dictionary's money is shown with a currency sign.
    column_type shown_type() const {
        return type == column_type::money && !like ? column_type::numeric : type;
    }
};
using field_list = std::vector<pnt_calc_field>;

struct pnt_object {
    std::string name;
    int line = 0;
    field_list fields;  // of its RECORD clause; they are in `scal` too
};

extern field_list scal;  // the fields of the whole source

enum class defined_in { unit, source, dictionary, nowhere };
struct found_field : pnt_calc_field {
    defined_in where = defined_in::nowhere;
    explicit operator bool() const { return where != defined_in::nowhere; }
};

// Searches the unit's locals, `scal` and the open dictionaries. An unknown field is a number of one digit.
found_field getfield(std::string_view name, const field_list& locals = {});

// The readers take their words from `getword` and report through `merror`. Each starts behind its keyword
// (FIELD, LOCAL, OBJECT) and leaves the first word that isn't its own to be read next.
void dofield();                         // appends to `scal`
void dolocalfield(field_list& locals);  // takes the optional FIELD and IS too
std::optional<pnt_object> doobject();   // appends its record's fields to `scal`

// The clauses of one definition, whose name is the current word; nothing is recorded. None after an error,
// and when they give neither type nor picture. Type and descriptor are complete.
std::optional<pnt_calc_field> fld_definition(const field_list& locals = {});

void pictype(pnt_calc_field& field);  // derives a missing type from the descriptor, or the other way round

struct picture_clause {
    std::string text;  // in small letters
    field_desc desc = 0;
    int size = 0;
    bool computed = false;  // a field, function or macro gives it; then it isn't `valid`, and no error
    bool valid = false;     // else `desc` and `size` are 0; reporting that is the caller's choice
};
// Behind PIC: an optional IS, the picture and an optional ROUNDED.
picture_clause dopic(const field_list& locals = {});

}  // namespace painter
