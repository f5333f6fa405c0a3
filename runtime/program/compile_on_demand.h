// Tables that are missing, older than their source or of another version are compiled on the way, when the
// user wants it and may write there.
#pragma once

#include <string>

enum class compile_reason { missing, outdated, unusable };

// `table` is the name of the table file; for a missing one the source is searched for along ZORPATH.
bool compile_on_demand(const std::string& table, compile_reason reason);
void compile_nls();  // the same for the current program's language file
