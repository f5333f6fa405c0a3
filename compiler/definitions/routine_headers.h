// The headers of routines: the clauses between a routine's name and its statements.
#pragma once

#include "compiler/output/emission.h"

// What the clauses of one header have shown.
struct routine_header {
    code_link routine = 0;
    int kind = 0;
    bool known_before = false;  // another statement named the routine before its definition
    bool params_given = false, returns_given = false, where_given = false;
    bool whole_screen = false;       // WINDOW without coordinates
    bool negative_position = false;  // WINDOW-POSITION with a negative literal
};

// Reads the clauses and checks how they go together. False when the definition can't go on.
bool read_routine_header(routine_header& header);
void check_routine_header(const routine_header& header);  // its last step

// The names behind PARAMETERS, RETURNING and LOCAL; the keyword is read.
enum class field_list { locals, parameters, returned };
void read_field_list(routine_header& header, field_list kind);
bool is_listed(code_link first, code_link end, code_link field);  // in param_rec entries before `end`
