// The same for the chains that are being compiled.
#pragma once

#include "compiler/output/emission.h"
#include "lib/table/operand_counts.h"

inline std::size_t operands_taken(code_link operation) {
    return operands_taken(code_at(operation));
}
