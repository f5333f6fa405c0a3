// The export of a data grid, as those call it who would otherwise draw. Only the workstation client has
// grids.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// One heading, with its type letter, or with the letter 0 one value of the current row.
void export_column(int column, std::string_view text, char type, bool right_justified,
                   std::string_view name = {});
void export_by_trigger(const std::vector<std::string>& arguments);
