// How wide texts are in windows, and where they start.
#pragma once

#include <algorithm>
#include <cmath>

#include "display/display.h"
#include "lib/character_columns.h"

// In columns. The workstation client gets the bytes of a letter as letters of their own.
inline int text_width(std::string_view text) {
    return zorclient_mode ? static_cast<int>(text.size()) : text_columns(text);
}
inline std::string_view text_of_width(std::string_view text, std::size_t width) {
    return zorclient_mode ? text.substr(0, width) : text_in_columns(text, width);
}
inline std::string_view end_of_width(std::string_view text, std::size_t width) {
    return zorclient_mode ? text.substr(text.size() - std::min(text.size(), width))
                          : end_in_columns(text, width);
}

// The column where a field starts whose alignment flag makes the given column its end or its centre.
inline double di_aligned_col(std::uint32_t flags, double col, double width) {
    if (!(flags & di_fld_aligned)) return col;
    if (flags & di_fld_right) return col - (width - 1);
    if (flags & di_fld_centred) return col - (zorclient_mode ? width / 2 : std::floor(width / 2));
    return col;
}
