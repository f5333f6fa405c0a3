/*
 * Turns typed text into what the source needs: a literal in quotes, or a call of a text function
 * as it stands. No value means that the text can't be quoted, an empty string that there is
 * nothing to write, and callers must tell the two apart. Quotes that the user typed are completed
 * before plain_literal is tried.
 */
#include "painter/screen/editors/literals.h"

#include <algorithm>

#include "language/keywords.h"
#include "lib/letter_case.h"
#include "painter/common/text/splicing.h"
#include "painter/screen/reading/parser.h"

namespace painter::screen {

static bool is_quote(char character) {
    return character == '"' || character == '\'';
}

bool starts_with_quote(std::string_view text) {
    return !text.empty() && is_quote(text.front());
}

static std::string_view without_indentation(std::string_view text) {
    // For spaces alone the search gives npos, which min turns into the size and so into an empty
    // result.
    return text.substr(std::min(text.find_first_not_of(' '), text.size()));
}

// The text starts with its quote. Quotes around nothing are no literal of the language.
static std::string closed(std::string_view text) {
    const std::string_view open = text.substr(0, text.find(text[0], 1));
    // Both "abc and "abc" x give "abc", while "" is cut to its first quote and gives an empty
    // text.
    return open.size() == 1 ? "" : std::string(open) + text[0];
}

static bool is_text_function(std::string_view text) {
    const word_id first = getverb(lower_case(text.substr(0, text.find_first_of(" ("))));
    if (!(first & spl_classes.special)) return false;
    const typed_expression call = read_typed_expression(text);
    return call.whole && call.desc != 0 && !is_numeric(call.desc);
}

std::optional<std::string> plain_literal(std::string_view text, char quote) {
    if (text.empty()) return "";
    std::string literal = painter::quoted_literal(text, quote);
    if (literal.empty()) return std::nullopt;
    return literal;
}

std::optional<std::string> log_literal(std::string_view text) {
    return starts_with_quote(text) ? closed(text) : plain_literal(text);
}

std::optional<std::string> fmt_expr_lit(std::string_view text) {
    const std::string_view words = without_indentation(text);
    if (words.empty()) return "";
    if (starts_with_quote(words)) return closed(words);
    const char last = words.back();
    // Here abc" becomes "abc", as the quote at the end is the only one of its kind.
    if (is_quote(last) && words.find(last) == words.size() - 1) return last + std::string(words);
    if (is_text_function(words)) return std::string(text);
    return plain_literal(text, '\'');
}

}  // namespace painter::screen
