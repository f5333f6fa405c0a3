// What a list computes: the SET and IF statements, and the expressions of title and label lines.
#pragma once

#include <cstdint>
#include <string>

#include "reports/list/list_columns.h"
#include "reports/list/list_expressions.h"

// Runs the statements that are for every record; they change its calculated columns.
void calcfld(std::uint8_t* record);

// Run the column's SET TOTAL or SET SUBTOTAL, which leaves its result in place of the sum. False when it has
// none.
bool calculate_total(list_column& column, const std::uint8_t* record);
bool calculate_subtotal(list_column& column, const std::uint8_t* record);
