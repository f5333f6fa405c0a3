// For those who follow a chain as the value stack will, without running it.
#pragma once

#include <cstddef>

#include "lib/table/operations.h"

// How many values an operation takes to leave one.
inline std::size_t operands_taken(const std::uint8_t* operation) {
    switch (get(operation, op_record::code)) {
        case op_multiply:
        case op_divide:
        case op_add:
        case op_subtract:
        case op_remainder: return 2;
        case op_negate: return 1;
        case op_function: return get(operation, op_function_operands::arguments);
        default: return 0;
    }
}
