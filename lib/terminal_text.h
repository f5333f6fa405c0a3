// Names and messages that come from other users, for a terminal: it must not obey them.
#pragma once

#include <string>
#include <string_view>

bool terminal_is_utf8();  // by the locale

// With '?' in place of what a terminal takes for control characters, line ends among them. As single bytes
// these also lie from 0x80 to 0x9F, where double-byte letters begin.
std::string terminal_text(std::string_view text);
std::string terminal_lines(std::string_view text);  // the same, but lines and pages end

// For tools that only print lines, before the first one: what they print on a terminal has no other control
// characters than those of lines. Names of files and words of their texts can be other users'.
void print_plainly();
