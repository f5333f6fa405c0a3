// Reads typed texts with the scanner, and finds the places where a line may end.
#include "enquiry/builder/where/typed_words.h"

#include <algorithm>

#include "language/scanner.h"
#include "lib/character_columns.h"
#include "lib/scoped_value.h"
#include "lib/text.h"

namespace zorenq {

// Turns typed conditions into words for checking, and cuts long ones into lines for the editor.
// words_of() lends the program's scanner to a text in memory, keeping the quotes and silencing
// error output meanwhile. folded() takes one line after another off the front of a text.
// first_line_length() picks the cuts, and string_places() rules out blanks and brackets that stand
// inside strings.
std::vector<typed_word> words_of(const text_lines& lines) {
    std::string text;
    for (const std::string& line : lines) text += ' ' + line + '\n';
    scoped_value<const scanner_dialect*> dialect(gw_dialect, &builder_dialect);
    scoped_value<bool> quotes(put_quote, true);
    scoped_value<int (*)(int)> silent(gw_outerr, [](int) { return 1; });
    open_text({}, text);
    std::vector<typed_word> words;
    for (gwflag = 0; getword() != w_end; gwflag = 0) words.push_back({wordid, word});
    close_spec(0);
    return words;
}

std::string joined(const text_lines& lines) {
    std::string text;
    for (const std::string& line : lines) {
        if (trimmed(line).empty()) continue;
        if (!text.empty()) text += ' ';
        text += trimmed(line);
    }
    return text;
}

// Remembers which quote opened the string, so the other kind inside it is plain text. In a='x' the
// last three characters are marked. A string without a closing quote runs to the end.
std::vector<bool> string_places(std::string_view text) {
    std::vector<bool> inside;
    char quote = 0;
    for (const char character : text) {
        const bool opens = !quote && (character == '"' || character == '\'');
        inside.push_back(quote || opens);
        if (opens || character == quote) quote = opens ? character : 0;
    }
    return inside;
}

static bool begins_with_keyword(std::string_view text) {
    static constexpr std::string_view keywords[] = {
        "AND",     "INPUT",     "input",     "ABS",       "abs",     "CONCAT",   "concat",
        "help is", "SUBSTRING", "substring", "prompt is", "HELP IS", "PROMPT IS"};
    return std::ranges::any_of(keywords, [&](std::string_view keyword) { return text.starts_with(keyword); });
}

// Never behind an operator's sign alone: dates and names hold such signs too.
static std::size_t first_line_length(std::string_view text, std::size_t width) {
    constexpr std::size_t shortest_before_keyword = 5;
    const std::size_t fitting = text_in_columns(text, width).size();
    if (fitting == text.size()) return fitting;
    const std::vector<bool> in_string = string_places(text);
    const auto may_end = [&](std::size_t length) {
        const char last = text[length - 1];
        return !in_string[length - 1] && (last == ' ' || last == '(' || last == ')');
    };
    // Prefers the last place that leaves a whole keyword to move down. "A = 1 AND B = 2" at width
    // 10 is cut after 6 characters, so that AND starts the next line.
    for (std::size_t length = fitting; length >= shortest_before_keyword; length--)
        if (may_end(length) && begins_with_keyword(text.substr(length, fitting - length))) return length;
    for (std::size_t length = fitting; length > 0; length--)
        if (may_end(length)) return length;
    // The first word or string is wider than the line, so the cut moves right to the next possible
    // place or the end of the text.
    std::size_t length = fitting + 1;
    while (length < text.size() && !may_end(length)) length++;
    return length;
}

text_lines folded(std::string_view text, std::size_t width) {
    text_lines lines;
    for (text = trimmed(text); !text.empty();) {
        const std::size_t length = first_line_length(text, width);
        lines.emplace_back(trimmed(text.substr(0, length)));
        text = trimmed(text.substr(length));
    }
    return lines;
}

}  // namespace zorenq
