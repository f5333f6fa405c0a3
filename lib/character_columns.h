// Where a text of the site's data can be cut, and how many columns its characters take on terminals and
// paper.
#pragma once

#include <string>
#include <string_view>

#include "lib/letters.h"

// What a field of so many bytes holds of a text: no half letter at its end. All of one that fits, as it is.
inline std::string_view fitting_text(std::string_view text, std::size_t size) {
    return text.size() <= size ? text : whole_characters(text, size);
}

// Of the first character of a text that isn't empty: a letter and the marks that combine with it.
std::size_t character_bytes(std::string_view text);
inline std::string_view first_character(std::string_view text) {
    return text.substr(0, character_bytes(text));
}

// The letters that a byte of the site's data completes. It comes alone.
std::string completed_letters(utf8_reader& reader, char byte);

// Of a letter, by its code in Unicode: 2 for East Asian ones and emoji, 0 for a mark that combines with the
// letter before it.
int columns_of_letter(unsigned code);

inline constexpr column_letter no_bytes = 0x80000000;  // a wide letter's second column; no letter begins so

// On a terminal, where a mark without a letter stands for itself:
int text_columns(std::string_view text);
std::string_view text_in_columns(std::string_view text, std::size_t columns);  // as much as fits
std::string_view end_in_columns(std::string_view text, std::size_t columns);   // of its end
std::string fitted_columns(std::string_view text, std::size_t columns);        // and filled up with blanks
