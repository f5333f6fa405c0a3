// What the user of a data grid has asked the workstation client for. The requests are collected here as they
// come; an input call then gives di_key_column_sort, di_key_column_filter or di_key_column_aggregate.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "display/display.h"

// The keys of the columns to sort by, up to a 0.
constexpr std::size_t di_most_sort_columns = 5;
inline std::array<di_key, di_most_sort_columns> di_sort_ids{};
inline std::array<bool, di_most_sort_columns> di_sort_asc{};

struct di_filter {
    di_key column = 0;
    int operation = 0;
    std::string value;
    bool highlights = false;  // the rows that match are coloured, the others stay
    std::int32_t foreground = 0, background = 0;
};
// None until the client has begun a list; a column that it leaves out keeps its filter.
inline std::optional<std::vector<di_filter>> di_filters;
inline std::uint8_t di_filter_hilite = 0;  // the list's highlight mode, 255 when the client gave none

inline di_key di_aggr_id = 0;  // the column to total
