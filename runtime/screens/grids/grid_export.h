// The export of a data grid: its rows as XML, for a report program or for a script on the workstation. The
// screen's own drawing code supplies the texts, so the file holds just what the grid would show.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "lib/values/column_type.h"

// `key` is one of the three di_key_export keys. `arguments` name a trigger's own report program. 0, also when
// the user has cancelled, or -1; the selection is then wherever the export ended.
int export_data_grid(int key, std::span<const std::string> arguments = {});
void export_and_show_rows(int key, std::span<const std::string> arguments = {});  // from the first again

// For those who would otherwise draw: one heading, with its type letter, or with the letter 0 one value of
// the current row.
void export_column(int column, std::string_view text, column_type type, bool right_justified,
                   std::string_view name = {});
