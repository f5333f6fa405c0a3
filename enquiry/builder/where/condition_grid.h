// A where condition as a grid: a row for each field, and nine columns of criteria. The conditions of a column
// must all hold; one column that holds is enough.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "enquiry/builder/model/model.h"
#include "enquiry/builder/where/field_table.h"

namespace zorenq {

constexpr int criteria_columns = 9;
constexpr std::size_t most_where_lines = 9;
constexpr std::size_t criteria_line_width = 70;  // leaves room for the closing brackets and AND or OR

// Conditions on the row's field, each a relation and a value: "> 100", "NOT BETWEEN 1 AND 9".
using grid_cell = std::vector<std::string>;
constexpr std::string_view cell_marker = "[AND]";  // what the user sees between them
std::string cell_text(const grid_cell& cell);
grid_cell cell_of(std::string_view text);

using grid_row = std::array<grid_cell, criteria_columns>;
using condition_grid = std::vector<grid_row>;  // as long as its field table

// None when no grid means exactly the same. What is compared and is not in the table gets a row at its end.
std::optional<condition_grid> grid_of(const text_lines& condition, field_table& fields);

// None when it takes more than nine lines.
std::optional<text_lines> condition_of(const condition_grid& grid, const field_table& fields);

}  // namespace zorenq
