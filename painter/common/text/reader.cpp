/*
 * Feeds the scanner from `atext` and steers how it reads on. `set_text` installs
 * `next_stored_line` as the source of lines and sets `next_place`, which that function moves on
 * with each line it hands over. Looking ahead works through `gwflag`: a word is read, then either
 * put back or consumed. As the current word stays in the scanner's globals, `word_span` also tells
 * the place of a word that was only peeked at.
 */
#include "painter/common/text/reader.h"

#include <algorithm>
#include <string>
#include <utility>

#include "lib/text.h"
#include "painter/common/parse_errors.h"

namespace painter {

static text_position next_place;  // where the next line that the scanner asks for begins

// What lies before the place where reading starts is blanked out, so that the words keep their columns.
static next_line next_stored_line(std::string& line) {
    if (next_place.line >= atext.size()) return next_line::end;
    line = atext.line(next_place.line);
    // The exchange sets the column to 0, so only the first line read is blanked.
    std::fill_n(line.begin(), std::min<std::size_t>(std::exchange(next_place.column, 0), line.size()), ' ');
    lineno = atext.first_line() + next_place.line++;
    return next_line::read;
}

void use_language(const scanner_dialect& dialect, const word_classes& classes) {
    // The scanner keeps the address, so the dialect must outlive all reading.
    gw_dialect = &dialect;
    set_word_classes(classes);
    gw_outerr = scanner_error;
}

void name_in_reports(const std::string& source_path) {
    gw_source = '"' + std::string(base_name(source_path)) + '"';
}

bool reading_enquiry() {
    return endstat == report_classes.endstat;
}

void set_text(text_position place) {
    open_text(std::string(gw_source), {});
    gw_nextline = next_stored_line;
    next_place = place;
    // Until the first `getword`, the current word is an empty one at `place`, so that its position
    // fits the new text.
    word.clear();
    wordid = w_name;
    prev_lineno = lineno = atext.first_line() + place.line;
    prev_column = prev_end = word_column = word_end = place.column;
}

void text_start() {
    set_text({});
}

word_id read_word_at(text_position start) {
    set_text(start);
    return getword();
}

text_span word_span() {
    if (lineno == 0) return {atext.end(), atext.end()};
    const int line = lineno - atext.first_line();
    return {{line, word_column}, {line, word_end}};
}

word_id peek_word() {
    getword();
    put_back();
    return wordid;
}

bool take_word(word_id optional) {
    if (peek_word() != optional) return false;
    consume();
    return true;
}

word_id get_picture_word() {
    gwflag = w_raw;
    if (getword() != kw_is) return wordid;
    gwflag = w_raw;
    return getword();
}

int nextstat() {
    // `before` is the last word other than IS, so STRING in `TYPE IS STRING` and FIELD in `LOCAL
    // FIELD` are known for parts of a clause and passed over.
    for (word_id before = 0;; before = wordid == kw_is ? before : wordid) {
        if (!(getword() & endstat)) continue;
        const bool in_clause =
            (wordid == kw_string && before == kw_type) || (wordid == kw_field && before == kw_local);
        if (!in_clause) break;
        consume();
    }
    put_back();
    return 0;
}

int nextclause() {
    while (!(getword() & (endstat | endclause))) {
    }
    put_back();
    return 0;
}

void skip_macro_func() {
    // Consuming each word also passes statement words inside the list. For `(a (b) c)` the count
    // goes 1, 2, 1, 0; an unclosed list ends at w_end.
    if (!take_word(kw_left_paren)) return;
    for (int open = 1; open > 0 && getword() != w_end; consume())
        open += wordid == kw_left_paren ? 1 : wordid == kw_right_paren ? -1 : 0;
}

}  // namespace painter
