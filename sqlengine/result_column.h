// A column of a result, as the client is told of it.
#pragma once

#include <string>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

struct result_column {
    std::string name;  // in SQL form
    column_type type;
    field_desc desc;
    int width = 0, offset = 0;  // in the row
};
