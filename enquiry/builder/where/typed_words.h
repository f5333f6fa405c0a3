// Typed conditions and expressions as words, and long ones as lines.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "enquiry/builder/model/model.h"
#include "language/keywords.h"

namespace zorenq {

struct typed_word {
    word_id id = 0;
    std::string text;  // in lower case; a string as it is, with its quotes
};
// Commas are no words.
std::vector<typed_word> words_of(const text_lines& lines);

// The lines without their outer blanks, one blank between them.
std::string joined(const text_lines& lines);

// Cuts a text between words, if possible before a keyword. A word or string wider than `width` stays whole.
text_lines folded(std::string_view text, std::size_t width);

// For each character whether it belongs to a string, the quotes included.
std::vector<bool> string_places(std::string_view text);

}  // namespace zorenq
