// Small functions for texts, case mapping and the wildcard search of file names and of the language.
#pragma once

#include <algorithm>
#include <cstdarg>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "lib/bytes.h"

// A text made as by printf.
[[gnu::format(printf, 1, 2)]] std::string text_format(const char* format, ...);
std::string text_vformat(const char* format, std::va_list arguments);

// Removes every trailing byte of code 32 and below.
std::string& strip_trail(std::string& text);
std::string_view strip_trail(std::string_view text);
std::string_view trimmed(std::string_view text);  // the same at both ends

// These remove blanks only.
inline std::string_view without_leading_blanks(std::string_view text) {
    return text.substr(std::min(text.find_first_not_of(' '), text.size()));
}
inline std::string_view without_trailing_blanks(std::string_view text) {
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

inline std::string_view before_nul(std::string_view text) {
    return text.substr(0, text.find('\0'));
}

std::string fitted(std::string_view text, std::size_t width);  // cut, or filled up with blanks
std::string html_escaped(std::string_view text);               // '&', '<' and '>' as entities

// What follows the last '/' or '\' of a path.
inline std::string_view base_name(std::string_view path) {
    return path.substr(path.find_last_of("/\\") + 1);
}

// What stands up to the last '/', which is nothing for a name in the current directory. With a '.' behind it,
// it can be opened in any case.
inline std::string directory_of(std::string_view path) {
    return std::string(path.substr(0, path.rfind('/') + 1));
}

// Decimal digits, right-aligned with blanks to `width` characters (at most 19).
std::string sascii(std::uint32_t value, int width);

// Cuts the last '.' of the last path component and all after it.
std::string& remove_ext(std::string& path);
// Replaces the extension; `extension` carries its own dot.
std::string& change_ext(std::string& path, std::string_view extension);

// The leading decimal number of a text after blanks, with its sign; 0 when there is none.
int leading_number(std::string_view text);

// Fixed text fields of files: filled with NUL bytes behind a shorter text, without a terminator when full.
void put_text(byte_span field, std::string_view text);
std::string_view get_text(const_bytes field);

// Signed big-endian integers.
inline int Get_S(const std::uint8_t* from) {
    return static_cast<std::int16_t>(get_be16(from));
}
inline int Get_L(const std::uint8_t* from) {
    return static_cast<std::int32_t>(get_be32(from));
}

// Change the letters A to Z (a to z) in place, up to the end or a NUL; true when anything changed. In
// double-byte mode both bytes of a double-byte character stay as they are.
bool map2lower(std::span<char> text);
bool map2upper(std::span<char> text);

// The position, from 1, where the first match of the pattern begins; 0 without a match. Elements of a
// pattern:
//   ?       any character but a newline          [a-z]  one character of a set, [~a-z] one outside it
//   \c      the character c itself               $      the end of a line
//   ^ or ~  first in the pattern: the start of the text
//   E*      the element E repeated, also zero times; so ?* is any run up to the end of the line
int match(std::string_view text, std::string_view pattern);
