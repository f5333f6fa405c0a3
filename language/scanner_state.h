// What the parts of the scanner share: the line being read, and the tests and conversions of literals.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "language/scanner.h"
#include "lib/ascii.h"

struct scanner_line {
    std::string text;
    std::size_t at = 0;  // the next character to read
    bool source_ended = false;

    char peek(std::size_t ahead = 0) const { return at + ahead < text.size() ? text[at + ahead] : '\0'; }
    bool ended(std::size_t ahead = 0) const;
    bool starts(std::string_view what) const { return text.compare(at, what.size(), what) == 0; }
};
extern scanner_line gw_line;

next_line read_next_line();

constexpr bool is_separator(char c) {
    return c == ' ' || c == '\t' || c == ';' || c == ',';
}
constexpr bool is_delimiter(char c) {
    return c == '(' || c == ')' || c == '[' || c == ']' || c == '@' || c == '{' || c == '}';
}
constexpr bool is_quote(char c) {
    return c == '\'' || c == '"';
}
// Each tells whether `word` is such a literal, and if so converts it and reports what is wrong with it.
bool word_is_number();
bool word_is_date();
bool word_is_time();
bool word_is_repeat();
bool word_is_parameter();
bool word_is_constant();  // yes, no, space, true, false, zero
