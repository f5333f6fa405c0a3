// A number in a line of columns that may end before it does.
#pragma once

#include <algorithm>
#include <span>
#include <string_view>

#include "lib/letters.h"

// Without its last digits it would be another number: question marks take its place.
inline void put_number(std::span<column_letter> columns, std::string_view text) {
    if (text.find_first_not_of(' ', columns.size()) == text.npos) return put_letters(columns, text);
    std::ranges::fill(columns, U'?');
}
