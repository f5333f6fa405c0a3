// What the interpreter has found out about the statements and routines that a program has run so far.
#pragma once

#include <memory>
#include <vector>

#include "runtime/assignments.h"
#include "runtime/link_map.h"

// An operation of a statement chain.
struct translated {
    const std::uint8_t* op = nullptr;
    int code = op_none;
    op_link next_link = 0, branch_link = 0;
    // What those links lead to, once the walk has gone there. The branch is where an IF goes on when its
    // condition fails, where a jump does, and the step of a FOR loop.
    translated *next = nullptr, *branch = nullptr;
    formula condition;
    assignment set;
};

// An argument as the parameter that it becomes, unless that is an array: a local of the frame to come.
struct passed_argument {
    assignment set;
    op_link array = 0;  // the argument's chain
};

// The modes that a procedure runs in, which has no mode bar to choose them from.
struct procedure_modes {
    std::vector<mode_entry> offered;
    std::size_t first = 0;
    bool can_find = false;
};

struct statement_cache {
    link_map<translated> operations;
    link_map<std::vector<std::uint8_t>> empty_locals;   // by routine: as each call finds them
    link_map<std::vector<passed_argument>> arguments;   // by list, of calls within the program
    link_map<procedure_modes> modes;                    // by list of modes
};

// Of the current program.
inline statement_cache& statements_so_far() {
    if (!prg->statements) [[unlikely]]
        prg->statements = std::make_shared<statement_cache>();
    return *prg->statements;
}
