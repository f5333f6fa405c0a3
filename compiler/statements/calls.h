// Lists that calls of routines and outside runs pass.
#pragma once

#include "compiler/output/emission.h"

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
