// Compiled programs as text, for tests and for whoever wants to see what the compiler made of a source.
//
// A statement is a line: its place in the chain, its name and its operands, with blocks indented below.
// Expressions stand in postfix order: "qty 5 <" is qty < 5. A target "#4" means: go on behind operation 4 of
// the chain.
#pragma once

#include <string>

#include "lib/table/table_view.h"

std::string list_chain(const table_view& table, std::uint32_t chain, int indent = 0);
std::string list_expression(const table_view& table, std::uint32_t chain);
std::string list_program(const table_view& table);
