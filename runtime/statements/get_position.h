// GET and POSITION on a statement's own copy of its key, and what screens need of them.
#pragma once

#include "dbaccess/dbaccess.h"
#include "runtime/statements/key_spec.h"

// Reads a record and brings the fields up to date, unless `look_up` sends the record to `altrec`. Returns 0,
// or -1 for a failure that the caller takes.
enum get_caller : int {
    get_reports_all = 0,  // a statement without ON ERROR
    get_internal = 1,     // the interpreter itself
    // else a statement whose ON ERROR clause ends there
};
// `same_as` is the record that SAME and DIFFERENT compare with; without it they take the program's fields.
int get(const key_spec& spec, int caller, op_link error_codes, const std::uint8_t* same_as = nullptr);
// `can_be_there`: whether the key fields that count can hold the values.
int position(const key_spec& spec, bool* can_be_there = nullptr);

// Places the object of a screen before its rows are shown, from the start, or from the end for a direction
// below 0. Returns ob_scroll_reset when the scroll log must be built anew.
std::uint32_t pos_review(op_link screen, int direction);  // nothing here calls it: see fill_review_area

// Builds a key in `altrec`: the leading parts (below 1: all) of a record, by default the object's own, the
// rest lowest or highest, so that it sorts before or after all keys that share these.
void fill_key(const object_info& object, int parts, bool low, const std::uint8_t* record = nullptr);
