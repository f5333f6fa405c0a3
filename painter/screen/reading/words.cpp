// Single words and short runs of them, as texts and as coordinates.
#include <algorithm>
#include <charconv>

#include "painter/common/parse_errors.h"
#include "painter/common/text/reader.h"
#include "painter/screen/reading/reading.h"

namespace painter::screen {

using painter::atext;
using painter::source_word;

// merror is given no place, so the scanner must stand on the word first. That overwrites the
// global `word`.
void report_at(painter::text_position word_start, int compile_error) {
    read_word_at(word_start);
    painter::merror(compile_error);
}

int word_index(const painter::outline& text, painter::text_position start) {
    // The words must be in text order. The last one is left out of the search, so the result is a
    // valid index even for a place behind them all: with words at columns 0, 7 and 12 of a line,
    // column 7 gives 1, and columns 8 and 20 both give 2.
    const auto before = [start](const source_word& it) { return it.span.start < start; };
    return static_cast<int>(std::partition_point(text.words.begin(), text.words.end() - 1, before) -
                            text.words.begin());
}

std::string source_words(const painter::outline& text, painter::text_span span) {
    std::string words;
    bool joined = true;
    for (const source_word& next : text.words_in(span)) {
        // Puts one blank between words, whatever the source had there, but none inside brackets or
        // before a square one: `total [ 3 ]` becomes `total[3]`, and `f( a )` becomes `f (a)`.
        if (!joined && next.id != kw_left_bracket && next.id != kw_right_bracket && next.id != kw_right_paren)
            words += ' ';
        words += atext.text(next.span);
        joined = next.id == kw_left_paren || next.id == kw_left_bracket;
    }
    return words;
}

std::optional<std::string> literal_text(const painter::outline& text, painter::text_span span) {
    auto words = text.words_in(span);
    if (!words.empty() && words.front().id == kw_translate) words = words.subspan(1);
    // A text made of several words, such as a sum of strings, is not a literal.
    if (words.size() != 1) return std::nullopt;
    const word_id id = read_word_at(words[0].span.start);  // YES, NO and SPACE are strings to the scanner
    return id == w_string || id == w_repeat ? std::optional(word) : std::nullopt;
}

std::optional<int> get_coord(const painter::outline& text, painter::text_span value) {
    constexpr int far_outside = 10000;  // keeps sums of coordinates in range
    const auto words = text.words_in(value);
    if (words.empty()) return std::nullopt;
    // A string or a fraction anywhere in the expression rules it out as a coordinate, not just in
    // its first word.
    for (const source_word& next : words) {
        if (next.id == w_string || next.id == w_repeat) return std::nullopt;
        if (next.id == w_number && read_word_at(next.span.start) == w_number && decimals(word_desc) != 0)
            return std::nullopt;
    }
    const std::string first = atext.text(words[0].span);
    int number = 0;
    // from_chars doesn't accept a plus sign, so it is stepped over. If no digits follow, `number`
    // stays 0.
    std::from_chars(first.data() + first.starts_with('+'), first.data() + first.size(), number);
    const bool is_literal = words.size() == 1 && words[0].id == w_number;
    // A lone number may be zero or negative, so that the caller sees what was written. Anything
    // longer counts as at least 1: `5 + offset` gives 5, and `offset + 5` gives 1.
    return std::clamp(number, is_literal ? -far_outside : 1, far_outside);
}

}  // namespace painter::screen
