/*
 * Cuts source lines into words and gives each an id under the rules of the current dialect.
 * getword asks next_word, which either delivers the current word again or has find_word go to the
 * next start, scan_word collect the characters and classify choose the id. All of them share
 * global state: the line and the place in it, the word, and `gwflag`, through which callers steer
 * the next call. The order matters, as the previous word has to be noted before find_word moves on
 * to other lines.
 */
#include "language/scanner.h"

#include "language/compile_messages.h"
#include "language/scanner_state.h"
#include "lib/ascii.h"
#include "lib/letters.h"

std::string word, prev_word;
word_id wordid = w_name;
std::uint16_t word_desc = 0;
double word_num = 0;
column_type word_type = column_type::numeric;
word_id gwflag = 0;
bool word_had_capitals = false;
int lineno = 0, word_column = 0, word_end = 0;
int prev_lineno = 0, prev_column = 0, prev_end = 0;
std::string gw_source, prev_source;
int line_cnt = 0, word_cnt = 0;

word_id endstat = spl_classes.endstat, endclause = spl_classes.endclause, special = spl_classes.special;
bool gw_return_comma = false, gw_separate_operators = false, gw_allow_ctrl = false, put_quote = false;
int gw_argc = gw_refuse_parameters;
int gw_used_parameters = 0;
std::vector<std::string> gw_argv;

const scanner_dialect compiler_dialect{};
const scanner_dialect builder_dialect{
    .comment_words = true,
    .plain_digits = true,
    .date = w_number,
    .time = w_number,
    .date_desc = float_desc(5),
    .date_errors = true,
    .expand_repeats = false,
    .repeat_limit = 256,
};
const scanner_dialect painter_dialect{
    .comments_in_words = true,
    .continued_lines = true,
    .directives = true,
    .parameters = false,
    .backquotes = true,
    .plain_digits = true,
    .whole_numbers = true,
    .constants = true,
    .date = w_number,
    .time = w_name,
    .date_desc = float_desc(5),
    .repeat = w_repeat,
    .repeat_limit = 300,
    .raw = w_name,
};
const scanner_dialect report_painter_dialect{
    .comments_in_words = true,
    .continued_lines = true,
    .directives = true,
    .parameters = false,
    .backquotes = true,
    .plain_digits = true,
    .whole_numbers = true,
    .date = w_number,
    .time = w_name,
    .repeat = w_raw,
    .repeat_limit = 300,
};
// Opening a source changes neither this nor switches such as `gw_return_comma`: a program that
// sets them has them until it sets them back.
const scanner_dialect* gw_dialect = &compiler_dialect;

void (*gw_directive)(std::string_view line) = nullptr;
bool (*gw_is_macro)(std::string_view name) = nullptr;
int (*gw_outerr)(int number) = outerr;

static bool at_comment() {
    return gw_dialect->comments_in_words && (gw_line.starts("//") || gw_line.starts("/*"));
}

// The operators that words of their own are made of: those of class 2 can begin a word of either class.
static int operator_class(char c) {
    switch (c) {
        case '=':
        case '<':
        case '>':
        case '!': return 1;
        case '-':
        case '+':
        case '/':
        case '*':
        case '%': return 2;
        default: return 0;
    }
}

// What may stand right behind the closing quote of a string.
static bool may_follow_string(std::size_t ahead) {
    const char c = gw_line.peek(ahead);
    return gw_line.ended(ahead) || is_separator(c) || is_delimiter(c) ||
           (gw_separate_operators && operator_class(c) != 0) ||
           (gw_dialect->comments_in_words && gw_line.text.compare(gw_line.at + ahead, 2, "//") == 0);
}

static void take_character(char c) {
    // The character is reported and left out, and the word goes on behind it.
    if (is_below_blank(c) && !gw_allow_ctrl)
        gw_outerr(ce_character_invalid);
    else
        word += c;
}

static void limit_word() {
    // A word of 600 bytes keeps its first 511, and the message quotes 40 of them.
    if (word.size() <= longest_word) return;
    word.resize(longest_word);
    err_msg("Word is too long", std::string_view(word).substr(0, 40));
}

static void scan_string() {
    const char quote = gw_line.peek();
    ++gw_line.at;
    if (put_quote) word += quote;
    while (!gw_line.ended() && gw_line.peek() != quote) {
        const char c = gw_line.peek();
        // Tabs in strings are kept whatever `gw_allow_ctrl` says.
        if (c == '\t')
            word += c;
        else
            take_character(c);
        ++gw_line.at;
    }
    // A string can't go on in the next line. What was read up to the line end stays the word.
    if (gw_line.ended()) {
        gw_outerr(ce_alpha_literal_invalid);
    } else {
        ++gw_line.at;
        if (put_quote) word += quote;
        // Text right behind the quote, as in 'a'b, is reported like an empty string. With
        // `put_quote` the word holds both quotes, so '' is not empty here.
        if (word.empty() || !may_follow_string(0)) gw_outerr(ce_character_invalid);
    }
    limit_word();
    // Taken after the cut, so it is the length of what is kept and fits into 16 bits.
    word_desc = static_cast<std::uint16_t>(word.size());
}

// The length of what stands in quotes behind a count, else 0: 3' ' and its kind are one word, though a blank
// or comma would end it.
static std::size_t repeated_character() {
    const bool behind_count = !word.empty() && word.find_first_not_of("0123456789") == std::string::npos;
    if (!behind_count || is_below_blank(gw_line.peek(1))) return 0;
    // In 3',' the word is 3 so far and the comma is one byte: `end` is 2, the place of the closing
    // quote, and the result is 3. A letter of two bytes makes it 4.
    const std::size_t end =
        1 + first_utf8_letter(std::string_view(gw_line.text).substr(gw_line.at + 1)).bytes;
    return gw_line.peek(end) == gw_line.peek() && may_follow_string(end + 1) ? end + 1 : 0;
}

// True when a character that is no blank ends the plain word; `taken` when it is a word of its own.
static bool ends_plain_word(char c, int last_class, bool quoted, bool& taken) {
    if (c == ';' || (c == ',' && !gw_return_comma)) return true;
    if (is_delimiter(c) || c == ',') {
        // In f(x the bracket first ends f and stays unread; the next call finds it with an empty
        // word and takes it alone.
        taken = word.empty();
        return true;
    }
    if (!gw_separate_operators || quoted || word.empty()) return false;
    const int current = operator_class(c);
    // The word a=-1 falls into a, =, - and 1: class 2 behind class 1 begins a new word, and so
    // does a change between operators and other characters. But -> stays one word, since class 1
    // may follow class 2.
    return last_class == 0 ? current != 0 : current == 0 || current > last_class;
}

static void scan_plain_word(bool raw) {
    bool quoted = false;
    int last_class = 0;
    word_had_capitals = false;
    for (; !gw_line.ended(); ++gw_line.at) {
        const char c = gw_line.peek();
        if (c == ' ' || c == '\t' || at_comment()) break;
        // A raw word keeps brackets, commas, semicolons and operators; blanks, tabs and, where the
        // dialect has them, comments still end it.
        if (!raw) {
            bool taken = false;
            if (ends_plain_word(c, last_class, quoted, taken)) {
                if (taken) {
                    word += c;
                    ++gw_line.at;
                }
                break;
            }
            if (const std::size_t size = is_quote(c) ? repeated_character() : 0) {
                word.append(gw_line.text, gw_line.at, size);
                gw_line.at += size;
                break;
            }
        }
        // From the first quote on operators no longer split the word: x'a-b' stays whole.
        quoted = quoted || is_quote(c);
        last_class = operator_class(c);
        if (c >= 'A' && c <= 'Z') word_had_capitals = true;
        // Without `backquotes` they are dropped, so `a` reads as a.
        if (c != '`' || gw_dialect->backquotes) take_character(c);
    }
}

// Identifiers and keywords don't know capitals; what stands in quotes keeps them.
static void lower_word() {
    for (char& c : word) {
        // 3'A' keeps its capital, while AB'C' becomes ab'C'.
        if (is_quote(c)) return;
        c = lower_letter(c);
    }
}

static void skip_rest_of_line() {
    gw_line.at = gw_line.text.size();
}

// Leaves the reader behind the "*/", on whatever line that is. Quotes mean nothing in a comment.
static bool skip_block_comment() {
    gw_line.at += 2;
    std::size_t end;
    while ((end = gw_line.text.find("*/", gw_line.at)) == std::string::npos)
        if (read_next_line() != next_line::read) return false;
    gw_line.at = end + 2;
    return true;
}

static void skip_directive() {
    // The hook gets the line with its line end. A continued directive reaches it in several calls,
    // one for each line.
    if (gw_directive) gw_directive(gw_line.text);
    const std::size_t last = gw_line.text.find_last_not_of("\r\n");
    const bool continued =
        gw_dialect->continued_lines && last != std::string::npos && gw_line.text[last] == '\\';
    skip_rest_of_line();
    if (continued && read_next_line() == next_line::read) skip_directive();
}

// Goes to the first character of the next word, over line ends, separators and comments. False at the end.
static bool find_word() {
    for (;;) {
        const bool continued = gw_dialect->continued_lines && gw_line.peek() == '\\' && gw_line.ended(1);
        if (gw_line.ended() || continued || (gw_dialect->comments_in_words && gw_line.starts("//"))) {
            // Once the source has ended it isn't asked for another line.
            if (gw_line.source_ended || read_next_line() != next_line::read) return false;
        } else if (is_separator(gw_line.peek()) && !(gw_line.peek() == ',' && gw_return_comma)) {
            ++gw_line.at;
        } else if (gw_dialect->comments_in_words && gw_line.starts("/*")) {
            if (!skip_block_comment()) return false;
        } else if (gw_dialect->directives && gw_line.at == 0 && gw_line.peek() == '#') {
            skip_directive();
        } else {
            return true;
        }
    }
}

static void take_comment_word() {
    // Only what is joined to the slashes was lowered: //Note This gives "note This", but // Note
    // This gives "Note This".
    word.erase(0, 2);
    if (word.empty())
        while (gw_line.peek() == ' ' || gw_line.peek() == '\t') ++gw_line.at;
    for (; !gw_line.ended(); ++gw_line.at) word += gw_line.peek();
    limit_word();
}

// Reads one word into `word`; a comment or an empty string leaves none.
static void scan_word(bool raw) {
    word.clear();
    // gw_reread goes back to this place, so it is set before a character is taken.
    word_column = static_cast<int>(gw_line.at);
    wordid = w_name;
    // Comes before the question of raw words: one that begins with a quote is read as a string
    // too.
    if (is_quote(gw_line.peek())) {
        scan_string();
        wordid = w_string;
    } else {
        scan_plain_word(raw);
        if (word.starts_with("//")) {
            if (gw_dialect->comment_words) {
                lower_word();
                take_comment_word();
                wordid = w_comment;
            } else {
                skip_rest_of_line();
                word.clear();
            }
        }
        limit_word();
    }
    // The place in the line, not `word_column` plus the size of the word: quotes, dropped
    // characters and cut words make these differ.
    word_end = static_cast<int>(gw_line.at);
}

static word_id classify(bool raw) {
    const scanner_dialect& rules = *gw_dialect;
    // Asked before the word is lowered, so the hook sees the name as it was written. Keywords come
    // next, even for a raw word, and then the first test that accepts decides.
    if (gw_is_macro && gw_is_macro(word)) return w_macro;
    lower_word();
    wordid = getverb(word);
    if (wordid != 0) {
        if (rules.constants) word_is_constant();
        return wordid;
    }
    if (raw) return rules.raw;
    if (word_is_number()) return w_number;
    if (word_is_date()) return rules.date;
    if (rules.time != w_name && word_is_time()) return rules.time;
    if (word_is_repeat()) return rules.repeat;
    if (rules.parameters && word_is_parameter()) return w_string;
    return w_name;
}

// A raw word is asked for one at a time, so its id doesn't stay in the flag.
static word_id deliver(word_id id, word_id flags = 0) {
    wordid = id;
    gwflag = id == w_raw ? 0 : id | flags | (id & endstat ? gw_again : 0);
    return id;
}

static word_id next_word() {
    // `gwflag` still holds the last id, so for a word that ends a statement clearing `gw_again`
    // alone isn't enough: the class bit brings it back. After the end of the text "[EOF]" comes
    // again even when the flag is 0.
    if (gwflag & (gw_again | endstat) || gw_line.source_ended) return deliver(wordid, gwflag & gw_translate);

    const bool raw = gwflag == w_raw;
    // Must come before find_word, which changes `lineno` and, at a line mark, `gw_source`. A word
    // delivered again doesn't get here, so it neither replaces the previous word nor counts twice.
    prev_word.swap(word);
    prev_source = gw_source;
    prev_lineno = lineno;
    prev_column = word_column;
    prev_end = word_end;
    ++word_cnt;
    do {
        if (!find_word()) {
            lineno = 0;
            word = "[EOF]";
            return deliver(w_end);
        }
        // Comments and empty strings leave `word` empty, and the search goes on behind them.
        scan_word(raw);
    } while (word.empty());
    return deliver(wordid == w_name ? classify(raw) : wordid);
}

bool scanner_line::ended(std::size_t ahead) const {
    const std::size_t place = at + ahead;
    if (place >= text.size() || text[place] == '\n') return true;
    // A carriage return alone in the middle of a line is no line end: what follows would be lost.
    return text[place] == '\r' && (place + 1 == text.size() || text[place + 1] == '\n');
}

void set_word_classes(const word_classes& classes) {
    endstat = classes.endstat;
    endclause = classes.endclause;
    special = classes.special;
}

word_id getword() {
    // TRANSLATE itself isn't delivered where the dialect knows it: the string behind it comes with
    // `gw_translate` in the flag. Another word there is reported and then delivered as usual.
    if (next_word() != kw_translate || !gw_dialect->parameters) return wordid;
    gwflag = 0;
    if (next_word() == w_string)
        gwflag |= gw_translate;
    else
        gw_outerr(ce_alpha_literal_expected);
    return wordid;
}

int nextstat() {
    // The end of the text stops this too: INT_MAX has all bits below the sign set, so it shares
    // the class bit.
    while (!(getword() & endstat)) {
    }
    return -1;
}

void gw_reread() {
    // The column is enough because a word doesn't cross a line end. A TRANSLATE before the string
    // is lost, as reading starts at the string itself.
    gw_line.at = static_cast<std::size_t>(word_column);
    gwflag = 0;
}
