/*
 * Puts text into the shared line store atext and takes words out of it, while comments, # lines
 * and registered marks keep their places. All changes end in the one local splice, which converts
 * line ends and then moves the marks. Removal and replacement first have a span_reader cut the
 * span into one line_part per line, then work on these parts from the last line up, so that
 * positions further up stay valid. Where words come to stand side by side, the characters around
 * the place decide whether a blank is needed.
 */
#include "painter/common/text/splicing.h"

#include <algorithm>
#include <climits>
#include <vector>

#include "language/scanner.h"
#include "lib/letter_case.h"

namespace painter {

// Commas and semicolons separate just as blanks do, while a delimiter ends the word before it but
// still counts as something to remove.
constexpr std::string_view blanks = " \t\r", gaps = " \t\r,;", delimiters = "()[]@{}";

// The addresses of all living marks. A mark enters itself when it is made and leaves when it is
// destroyed, so splice can move them without knowing who holds them.
static std::vector<text_mark*> marks;

static bool is_one_of(char c, std::string_view set) {
    return set.find(c) != set.npos;
}

// The line feed counts because kept_apart looks at lines that still have their line end.
static bool ends_word(char c) {
    return c == '\n' || is_one_of(c, gaps) || is_one_of(c, delimiters);
}

// A line without its line end.
static std::string_view content_of(int index) {
    std::string_view line = atext.line(index);
    // The line feed goes first, since the carriage return is last only after that.
    if (line.ends_with('\n')) line.remove_suffix(1);
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

// Gives the length of the line when nothing else follows, as npos is larger than any size. In "a
// b" column 1 leads to 3.
static int skip_forward(std::string_view line, int column, std::string_view set) {
    return static_cast<int>(std::min(line.find_first_not_of(set, column), line.size()));
}

// Gives the column behind the last character outside the set. When there is none, npos plus 1
// wraps round to 0. In "a  b" column 3 leads to 1.
static int skip_back(std::string_view line, int column, std::string_view set) {
    return static_cast<int>(line.substr(0, column).find_last_not_of(set) + 1);
}

static std::string with_line_ends(std::string_view text) {
    const std::string_view line_end = atext.line_end();
    std::string result;
    for (const char c : text) {
        // A line feed behind a carriage return is copied as it is, or a text that brings both
        // could end up with two carriage returns.
        if (c == '\n' && !result.ends_with('\r'))
            result += line_end;
        else
            result += c;
    }
    return result;
}

static text_position splice(text_span span, std::string_view text) {
    const text_position behind = atext.splice(span, with_line_ends(text));
    for (text_mark* mark : marks) {
        text_position& place = mark->place;
        // A mark before the span keeps its place and one inside it falls back to the start. A mark
        // exactly at the end moves on, also when the span is empty.
        if (place < span.end) {
            place = std::min(place, span.start);
            continue;
        }
        // Only marks on the last line of the span change column, and this test needs the old line
        // number, so the line is changed afterwards. When "9" at columns 11 to 12 becomes "10", a
        // mark at column 15 moves to 15 + 13 - 12 = 16.
        if (place.line == span.end.line) place.column += behind.column - span.end.column;
        place.line += behind.line - span.end.line;
    }
    return behind;
}

// --- what is no word ---

namespace {

// The part of a span that lies on one line.
struct line_part {
    int line, from, to;
    std::string comments;  // all that must stay, with a blank between two
    // Stays -1 when the part has no comment; otherwise the column where the first one starts.
    int first_comment = -1;
    // False for a part of nothing but blanks, comments or a directive, which remove_parts then
    // leaves alone.
    bool has_words = false;
};

// Goes through a span line by line, and knows comments and directives as the scanner does.
class span_reader {
  public:
    // Lines must come in order from the start of the span, because an open comment or a continued
    // directive carries over to the next call. The first line has to start outside both.
    line_part read(int index, int from, int to) {
        line = content_of(index).substr(0, to);
        line_part part{index, from, static_cast<int>(line.size()), {}};
        in_directive = in_directive || (!in_comment && from == 0 && line.starts_with('#'));
        for (std::size_t at = from; at < line.size();) {
            const std::size_t end = comment_end(at);
            // An end beyond the current column means that a comment or directive covers the
            // characters up to there.
            if (end > at) {
                if (part.first_comment < 0) part.first_comment = static_cast<int>(at);
                (part.comments += part.comments.empty() ? "" : " ") += line.substr(at, end - at);
                at = end;
            } else {
                part.has_words = part.has_words || !is_one_of(line[at], blanks);
                at = step(at, at == static_cast<std::size_t>(from));
            }
        }
        // A directive goes on to the next line only behind a backslash; a line continued that way
        // counts as directive without a # of its own.
        in_directive = in_directive && line.ends_with('\\');
        return part;
    }

    // Where a comment starts that the words leave open; npos when there is none.
    std::size_t open_comment(std::string_view words) {
        line = words;
        for (std::size_t at = 0; at < line.size();) {
            const std::size_t end = comment_end(at);
            if (in_comment || line.substr(at).starts_with("//")) return at;
            at = end > at ? end : step(at, at == 0);
        }
        return line.npos;
    }

  private:
    // Returns the column it was given when no comment covers it, and the length of the line when
    // the comment or directive goes on to its end.
    std::size_t comment_end(std::size_t at) {
        if (in_directive || (!in_comment && line.substr(at).starts_with("//"))) return line.size();
        if (!in_comment && !line.substr(at).starts_with("/*")) return at;
        const std::size_t close = line.find("*/", in_comment ? at : at + 2);
        in_comment = close == line.npos;
        return in_comment ? line.size() : close + 2;
    }

    // Over one character, or over all of a literal.
    std::size_t step(std::size_t at, bool is_first) const {
        if (line[at] != '"' && line[at] != '\'') return at + 1;
        // A quote opens a literal only where a word can start, which includes the place behind a
        // slash because a comment may end there. Inside a word, as in 3'"', it can only enclose
        // one repeated character.
        const bool starts_word = is_first || ends_word(line[at - 1]) || line[at - 1] == '/';
        // Inside a word the search skips one character, so that the repeated character may itself
        // be the quote.
        const std::size_t close = line.find(line[at], starts_word ? at + 1 : at + 2);
        if (starts_word) return close == line.npos ? line.size() : close + 1;
        return close == at + 2 ? close + 1 : at + 1;  // a repeated character
    }

    std::string_view line;
    bool in_comment = false, in_directive = false;
};

}  // namespace

static std::vector<line_part> parts_of(text_span span) {
    std::vector<line_part> parts;
    // One reader serves all lines of the span, since it has to remember what the line before left
    // open.
    span_reader reader;
    for (int index = span.start.line; index <= span.end.line && index < atext.size(); index++)
        parts.push_back(reader.read(index, index == span.start.line ? span.start.column : 0,
                                    index == span.end.line ? span.end.column : INT_MAX));
    return parts;
}

// --- removal ---

// True when the whole line went. What follows on a line takes the place of its first words; otherwise the
// blanks before the words go with them, which undoes `append_words`.
static bool remove_part(const line_part& part) {
    const std::string_view line = content_of(part.line);
    int from = skip_forward(line, part.from, blanks), to = part.to;
    // A comment that began on an earlier line includes the blanks at the start of this one. They
    // are already in part.comments, so the cut must cover them or they would appear twice.
    if (part.first_comment >= 0) from = std::min(from, part.first_comment);
    const int before = skip_back(line, from, blanks), behind = skip_forward(line, to, blanks);
    const bool ends_line = behind == std::ssize(line);
    std::string rest = part.comments;
    if (!rest.empty()) {
        // Text that directly touched the removed words must not run into the comment that now
        // precedes it.
        if (!ends_line && behind == to) rest += ' ';
    } else if (before == 0 && ends_line) {
        splice({{part.line, 0}, {part.line + 1, 0}}, {});
        return true;
    } else if (before == 0) {
        // The cut takes the blanks behind the words instead of those before, so the indentation
        // stays for what follows.
        to = behind;
    } else if (ends_line || is_one_of(line[to], gaps)) {
        // In "accept a bold dim" the cut runs from column 8 to 13 and leaves the blank before dim
        // as the only one.
        from = before;
    } else if (before == from) {
        // With no blank on either side the neighbours would become one word, so "a" and "(b)" get
        // one between them.
        rest = " ";
    }
    splice({{part.line, from}, {part.line, to}}, rest);
    return false;
}

static int remove_parts(const std::vector<line_part>& parts) {
    int lines = 0;
    // From the bottom up, because taking out a whole line shifts the numbers of the lines below
    // it.
    for (auto part = parts.rbegin(); part != parts.rend(); ++part)
        if (part->has_words && remove_part(*part)) lines++;
    return lines;
}

// Whether a separator behind words that start here would separate nothing once they are gone.
static bool starts_list_entry(text_position start) {
    const std::string_view line = content_of(start.line);
    const int end = skip_back(line, start.column, blanks);
    // At the start of a line or behind another separator there is no entry left for the next
    // separator to close.
    if (end == 0 || is_one_of(line[end - 1], gaps)) return true;
    const std::string_view before = line.substr(0, end);
    // The last word before the place is looked up: behind display, which starts a statement, the
    // comma of a removed first item goes too, but in "display a bold, b" it has to stay behind a.
    return getverb(lower_case(before.substr(before.find_last_of(gaps) + 1))) & endstat;
}

// --- insertion ---

// Only a bracket or its kin can have stood right beside another word.
static std::string kept_apart(text_span words, std::string_view text) {
    const std::string old = atext.text(words);
    const std::string_view first = atext.line(words.start.line), last = atext.line(words.end.line);
    // Outside the line a blank stands in for the neighbour, so nothing is added at its edges.
    const char left = words.start.column > 0 && !first.empty() ? first[words.start.column - 1] : ' ';
    const char right = words.end.column < std::ssize(last) ? last[words.end.column] : ' ';
    std::string result(text);
    if ((old.empty() || ends_word(old.front())) && !ends_word(left) && !ends_word(text.front()))
        result.insert(0, " ");
    if ((old.empty() || ends_word(old.back())) && !ends_word(right) && !ends_word(text.back())) result += ' ';
    return result;
}

// The blanks around the place make way for the lines; what follows them is indented as its line was.
static text_position split_line(text_position place, std::string_view lines) {
    const std::string_view line = content_of(place.line);
    const text_span gap{{place.line, skip_back(line, place.column, blanks)},
                        {place.line, skip_forward(line, place.column, blanks)}};
    // The lines must bring their own last line feed. Splitting " a  b" before b gives " a", the
    // lines, and " b" with the same single blank of indentation.
    splice(gap, '\n' + std::string(lines) + std::string(line.substr(0, skip_forward(line, 0, blanks))));
    return {place.line + 1, 0};
}

// Nothing but comments that end on this line follows.
static bool only_comments_from(std::string_view line, int column) {
    for (;;) {
        line.remove_prefix(skip_forward(line, column, gaps));
        if (line.empty() || line.starts_with("//")) return true;
        const std::size_t close = line.find("*/", 2);
        if (!line.starts_with("/*") || close == line.npos) return false;
        column = static_cast<int>(close) + 2;
    }
}

text_position insert_text(text_position place, std::string_view text) {
    return splice({place, place}, text);
}

text_position replace_words(text_span words, std::string_view text) {
    if (text.empty()) {
        // Removal may also take the blanks before the words, so a mark finds out where their start
        // ends up.
        const text_mark place(words.start);
        remove_words(words);
        return place.place;
    }
    // Worked out before any change, while the old words and their neighbours are still in the
    // store.
    const std::string apart = kept_apart(words, text);
    const std::vector<line_part> parts = parts_of(words);
    if (std::ranges::all_of(parts, [](const line_part& part) { return part.comments.empty(); }))
        return splice(words, apart);

    // The new text takes the place of the first line's words up to a comment; the other words are removed.
    const line_part& first = parts.front();
    const text_position cut{first.line, first.first_comment < 0 ? first.to : first.first_comment};
    // The blanks before the comment stay, and the maximum keeps the end from falling before the
    // start when the span begins with a comment.
    const text_position end{cut.line,
                            std::max(first.from, skip_back(content_of(cut.line), cut.column, blanks))};
    // This comes before the new text goes in, since it touches only what lies from the cut on and
    // leaves the positions in front of it valid.
    remove_parts(parts_of({cut, words.end}));
    return splice({words.start, end}, apart);
}

text_position append_words(text_position word_end, std::string_view text) {
    if (text.empty()) return word_end;
    // The blank in front settles the left side, so kept_apart can add one only on the right.
    return insert_text(word_end, kept_apart({word_end, word_end}, ' ' + std::string(text)));
}

text_position insert_lines_before(text_position word_start, std::string_view lines) {
    const text_position place = with_indentation(word_start);
    // Column 0 means that only blanks precede the word, and they stay with it below the new lines.
    if (place.column > 0) return split_line(place, lines);
    insert_text(place, lines);
    return place;
}

text_position insert_lines_after(text_position word_end, std::string_view lines) {
    const std::string_view line = content_of(word_end.line);
    // The separators behind the word stay on its line: " a; b" is split behind the semicolon.
    if (!only_comments_from(line, word_end.column))
        return split_line({word_end.line, skip_forward(line, word_end.column, gaps)}, lines);
    // Below the last line there may be no place, so the end of the text takes over.
    const text_position below = std::min(text_position{word_end.line + 1, 0}, atext.end());
    insert_text(below, lines);
    return below;
}

int remove_words(text_span words) {
    if (words.empty()) return 0;
    const std::string_view last = content_of(words.end.line);
    const int behind = skip_forward(last, words.end.column, blanks);
    // Only one separator on the same line is taken, and only where it would be left without an
    // entry. The span is widened before it is cut into parts.
    if (behind < std::ssize(last) && is_one_of(last[behind], gaps) && starts_list_entry(words.start))
        words.end.column = behind + 1;
    return remove_parts(parts_of(words));
}

text_position with_indentation(text_position place) {
    return skip_back(atext.line(place.line), place.column, blanks) == 0 ? text_position{place.line, 0}
                                                                        : place;
}

std::string quoted_literal(std::string_view text, char preferred) {
    // Quotes inside the text are not escaped. As even an empty text comes back as two quotes, an
    // empty result can only mean that neither kind fits.
    for (const char quote : {preferred, preferred == '"' ? '\'' : '"'})
        if (!is_one_of(quote, text)) return quote + std::string(text) + quote;
    return {};
}

void bracket_leading_minus(text_span value) {
    const std::string words = atext.text(value);
    if (words.size() < 2 || words[0] != '-' || !ends_word(words[1])) return;  // -1 and -a are single words
    // The closing bracket goes in first, because the opening one would shift the end of the value
    // when both are on one line.
    insert_text(value.end, ")");
    insert_text(value.start, "(");
}

std::string with_comment_closed(std::string_view typed) {
    const std::size_t start = span_reader().open_comment(typed);
    if (start == typed.npos) return std::string(typed);
    std::string comment(typed.substr(start + 2));
    for (std::size_t close; (close = comment.find("*/")) != comment.npos;) comment.insert(close + 1, " ");
    return std::string(typed.substr(0, start)) + "/*" + comment + " */";
}

text_mark::text_mark(text_position at) : place(at) {
    marks.push_back(this);
}

text_mark::~text_mark() {
    // Erased by address, so marks may be destroyed in any order.
    std::erase(marks, this);
}

}  // namespace painter
