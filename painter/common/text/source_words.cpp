/*
 * Reads all of `atext` once and stores its words with their places in the outline, w_end as the
 * last. While the scanner runs, `note_directive` stands in for the directive hook: it passes each
 * line on to the earlier listener and notes which lines the outermost conditionals cover. The
 * scanner's settings are changed only for the length of `read_words`.
 */
#include "painter/common/text/source_words.h"

#include "lib/letter_case.h"
#include "lib/scoped_value.h"
#include "painter/common/text/reader.h"

namespace painter {

namespace {

struct conditional_finder {
    std::vector<conditional_lines>& found;
    void (*other_listener)(std::string_view line);
    int open = 0;
};

}  // namespace

// Set only while `read_words` runs, because the hook is a plain function and can carry no state.
static conditional_finder* finder;

static void note_directive(std::string_view line) {
    if (finder->other_listener) finder->other_listener(line);
    const std::string name = directive_name(line);
    const int index = lineno - atext.first_line();
    if ((name == "if" || name == "ifdef" || name == "ifndef") && finder->open++ == 0)
        finder->found.push_back({{index, 0}, atext.end()});
    if (name == "endif" && finder->open > 0 && --finder->open == 0) finder->found.back().end = {index + 1, 0};
}

// What was read raw as a picture may start an expression, which has to be read word by word.
static bool is_computed_picture() {
    const std::string text = atext.text(word_span());
    const std::size_t bracket = text.find_first_of("([");
    if (bracket == text.npos) return false;
    const std::string first = text.substr(0, bracket);
    // A raw word with a round bracket is an expression only if a macro or a special word stands
    // before the bracket; else it stays a picture.
    return text[bracket] == '[' || macro_lit(first) || (getverb(lower_case(first)) & special);
}

static word_id next_word(word_id before) {
    if (before != kw_pic && before != kw_version_number) {
        consume();
        return getword();
    }
    gwflag = w_raw;
    // IS comes back as itself. `read_words` doesn't count it as `before`, so the word behind it is
    // read raw as well.
    if (getword() == kw_is || wordid == w_string || wordid == w_macro || (wordid & endstat)) return wordid;
    if (!is_computed_picture()) return w_raw;
    gw_reread();
    return getword();
}

void read_words(outline& text) {
    scanner_dialect with_keywords = *gw_dialect;
    with_keywords.constants = false;
    // Must take the old `gw_directive` before the listener below replaces it, or the directives
    // would no longer reach the macro tables.
    conditional_finder conditionals{text.conditionals, gw_directive};
    const scoped_value<const scanner_dialect*> dialect(gw_dialect, &with_keywords);
    const scoped_value current(finder, &conditionals);
    const scoped_value listener(gw_directive, &note_directive);

    text_start();
    for (word_id before = 0; before != w_end;) {
        const word_id id = next_word(before);
        text.words.push_back({id, word_span(), id == w_macro ? macro_start(word) : 0});
        if (id != kw_is) before = id;
    }
}

// `colours` in items.cpp relies on this too, to tell a second colour from a block.
bool opens_on_block(word_id id) {
    return id == kw_error || id == kw_help_key || id == kw_up_arrow || id == kw_down_arrow ||
           id == kw_left_arrow || id == kw_right_arrow;
}

}  // namespace painter
