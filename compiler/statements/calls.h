// Lists that calls of routines and outside runs pass.
#pragma once

#include <string_view>

#include "compiler/output/emission.h"
#include "lib/values/column_type.h"

// One argument: the chain of its value and how it must agree with what the callee declares.
struct call_argument {
    code_link chain = 0;
    bool numeric = false;
    int occurs = 1;  // more for a whole array
};
// False after an error that skipped the clause.
bool read_argument(call_argument& argument);

// A field that receives a result, the current word. False after an error that skipped the statement.
bool read_result_field(code_link& entry, call_argument& as_argument);

// Warns of what a routine's parameters, or the fields for its results, can't hold, once all routines are
// defined.
void check_passed_values();
void reset_passed_values();
// The same of a place in a list, s_params or s_returns, of a library's routine that declares this type.
void check_passed_moments(code_link routine, be24_at list, std::size_t position, column_type declared,
                          std::string_view name);
