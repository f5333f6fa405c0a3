// Names and messages that come from other users, for a terminal: it must not obey them.
#pragma once

#include <string>
#include <string_view>

bool terminal_is_utf8();  // by the locale
// What a shell or an editor has written there, in the letters of the data. Bytes that are no UTF-8 stay.
std::string data_from_utf8(std::string_view text);

// With '?' in place of what a terminal takes for control characters, line ends among them. As single bytes
// these also lie from 0x80 to 0x9F, where double-byte letters begin.
std::string terminal_text(std::string_view text);
std::string terminal_lines(std::string_view text);  // the same, but lines and pages end

// For tools that only print lines, before the first one: what they print on a terminal has no other control
// characters than those of lines. Names of files and words of their texts can be other users'.
void print_plainly();
