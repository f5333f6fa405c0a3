// The values of a statement's computed columns.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/values/field_desc.h"

// A computed number is a signed binary of so many digits, its decimals included.
inline constexpr int computed_digits = 18;

// Whether such a column holds the mark of a number that it had no room for. Columns are computed before WHERE
// is asked, so that is an error only in a row that is delivered.
bool is_overflow(const std::uint8_t* column, field_desc desc);
[[noreturn]] void report_overflow(std::string_view column);
