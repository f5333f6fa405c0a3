// What zorpp does to a source before a compiler reads it: included files, macros and conditional parts. The
// result has as many lines as the source; marks of the form # 12 "name" say where lines come from when they
// don't follow.
// What others may have written includes nothing that is closed to them: messages and results would show it.
#pragma once

#include <string>
#include <vector>

#include "language/macros.h"
#include "lib/held_file.h"

struct preprocessor {
    macro_table macros;
    std::vector<std::string> include_directories;
    bool tells_files = false;  // a line #read STATE "name" before each file tells which one was read
    std::string output;
};

// Adds the file to the output. Errors are reported as those of the compiler; `errflg` tells.
void preprocess(preprocessor& work, const held_file& source);

// The value of an #if expression, in which names that are no macros count as 0; false when it is wrong.
bool evaluate_condition(const macro_table& macros, std::string_view text, bool& result);
