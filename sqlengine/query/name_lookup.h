// What the names in an SQL statement mean: tables and their aliases, columns, elements of arrays ("sales#3")
// and computed columns.
#pragma once

#include "compiler/select/select_policy.h"

extern const select_policy sql_selects;

void forget_names();     // before a statement
void complete_tables();  // behind it: gives each table the fields that the statement uses
