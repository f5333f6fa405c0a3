// Fills a data dictionary from compiled programs, so that their sources stay the only place where a record is
// described.
#pragma once

#include <stdexcept>
#include <string>
#include <vector>

#include "lib/table/table_view.h"

struct dictionary_fault : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Makes the empty files of a new dictionary. One that exists stays as it is.
void create_dictionary(const std::string& name);

// Enters the objects that the program defines, with their fields and keys, into the open dictionary 0. What
// was there for an object before is replaced. All of it happens or, after a fault, nothing.
struct loaded_objects {
    int count = 0;
    std::vector<std::string> changed{};  // those that have another record now, but the same file
    std::vector<std::string> waiting{};  // those of other programs that still have an old form of a field
};
loaded_objects load_dictionary(const table_view& program);
