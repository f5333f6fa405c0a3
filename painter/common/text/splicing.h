// Changes of the line store that leave alone what they are not about. New line feeds get the text's own line
// end. None of them minds the length of lines: a `text_change` around a whole command does.
#pragma once

#include <string>
#include <string_view>

#include "painter/common/text/line_store.h"

namespace painter {

// These return the position behind the new text.
text_position insert_text(text_position place, std::string_view text);

// The span runs from the start of a word to the end of one. Comments and # lines between its words stay,
// behind the new text. A blank is added on a side where the new text would run into its neighbour.
text_position replace_words(text_span words, std::string_view text);

// A blank and the text behind the word that ends there.
text_position append_words(text_position word_end, std::string_view text);

// Whole lines, each with its line feed, before the word that starts there (or at the end of the text). When
// only blanks precede that word they go before its line, otherwise the line is split. Returns where they
// start.
text_position insert_lines_before(text_position word_start, std::string_view lines);

// The same behind the word that ends there: below its line when only a comment follows it, otherwise the line
// is split. Returns where they start.
text_position insert_lines_after(text_position word_end, std::string_view lines);

// Takes the words of the span, the separators that this leaves without a purpose, and the lines that it
// leaves blank. Comments and # lines stay. Returns the number of lines that went.
int remove_words(text_span words);

// The start of the line when only blanks precede the position, else the position.
text_position with_indentation(text_position place);

// A text in quotes: in `preferred` unless it holds that one, then in the other; empty when it holds both.
std::string quoted_literal(std::string_view text, char preferred = '"');

// An item's value that starts with a minus would go on with whatever stands before it. Call this before the
// words that keep the two apart are removed.
void bracket_leading_minus(text_span value);

// Typed words that end inside a comment get that comment closed, or it would swallow the words behind them.
std::string with_comment_closed(std::string_view typed);

// A position that stays with its character while the calls above change the text before it. Text inserted
// right at the mark goes before it; a mark in text that is replaced goes to the start of the new.
class text_mark {
  public:
    explicit text_mark(text_position at);
    ~text_mark();
    text_mark(const text_mark&) = delete;
    text_mark& operator=(const text_mark&) = delete;

    text_position place;
};

}  // namespace painter
