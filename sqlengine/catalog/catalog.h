// The seven requests by which clients learn what the database holds, answered from the dictionaries. What the
// server doesn't have, and what the user may not read, gives no rows and no error.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "sqlengine/odbc_format.h"
#include "sqlengine/result_column.h"

// A value for each column of the result.
using catalog_row = std::vector<std::variant<std::string, int>>;
// Gives the next row with each call, and an empty one at the end.
using catalog_scan = std::function<catalog_row()>;

std::vector<result_column> catalog_columns(odbc_op request);
catalog_scan scan_catalog(odbc_op request, std::string_view arguments);
// The bytes of the next row; none at the end.
std::string catalog_fetch(catalog_scan& scan, const std::vector<result_column>& columns);
