// How wide texts are in windows.
#pragma once

#include "curses/client_mode.h"
#include "lib/character_columns.h"

// In columns. The workstation client gets the bytes of a letter as letters of their own.
inline int text_width(std::string_view text) {
    return zorclient_mode ? static_cast<int>(text.size()) : text_columns(text);
}
inline std::string_view text_of_width(std::string_view text, std::size_t width) {
    return zorclient_mode ? text.substr(0, width) : text_in_columns(text, width);
}
