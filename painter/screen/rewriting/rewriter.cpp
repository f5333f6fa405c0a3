// The frame of every change, and the changes that concern an item as a whole: its value, and its removal.
#include "painter/screen/rewriting/rewriter.h"

#include <algorithm>

#include "language/scanner.h"
#include "painter/common/text/splicing.h"
#include "painter/screen/editors/editors.h"
#include "painter/screen/model/messages.h"
#include "painter/screen/reading/parser.h"
#include "painter/screen/rewriting/located_item.h"

namespace painter::screen {

using painter::atext;

// --- all or nothing ---

namespace {
// Carries the message from `refuse_change` to the handler in `rewrite`, the one place here that
// catches it.
struct refusal {
    screen_text reason;
};
}  // namespace

// Unwinds out of the whole change from however deep, so callers need no result to check. It has to
// be called inside `rewrite`.
void refuse_change(screen_text reason) {
    throw refusal{reason};
}

// The `text_change` lives in the try block, so it is destroyed before the handler shows the
// message. A line that became too long is noticed only by `keep`, after all changes were made, and
// is then refused like the rest.
bool rewrite(const std::function<void()>& changes) {
    try {
        painter::text_change change;
        changes();
        // Without a difference nothing is parsed, so the objects of the latest parse stay and
        // `changed` is not set.
        if (!change.changed()) return true;
        if (!change.keep()) refuse_change(screen_text::line_too_long);
    } catch (const refusal& refused) {
        cmessage(refused.reason);
        return false;
    }
    text_changed();
    return true;
}

// Parsing makes the objects from the source text, so a translated view has to be put back
// afterwards each time.
void read_unit_again(painter::error_reports reports) {
    parse(reports);
    if (trans_lang_flag) translate_scr();
    clrs = remode = recomm = true;
}

void text_changed() {
    read_unit_again(painter::error_reports::none);
    changed = true;
}

// --- finding an item ---

text_position place_of(canvas_cell object) {
    const pnt_item& item = painted.item(object);
    return {item.text_line, item.text_column};
}

// Walks the text as it is now instead of asking the painted objects, which are as old as the
// latest parse. That is why several changes of one item can follow each other in one `rewrite`.
located_item::located_item(text_position place) : text(painter::walk_text()) {
    const int index = text.statement_at(place);
    if (index == painter::no_statement) refuse_change(screen_text::error_updating);
    statement = text[index];
    const std::vector<item> items = painter::items_of(text, index);
    if (items.empty()) refuse_change(screen_text::error_updating);
    // Ends are exclusive: in `display a @1,2 b @2,2` a place at `b` passes over the first item,
    // and a place at `display` stays with it.
    auto own = items.begin();
    while (own + 1 != items.end() && own->span.end <= place) ++own;
    item::operator=(*own);
    alone = items.size() == 1;
    if (own + 1 != items.end()) next = own[1];
}

int painted_unit(const painter::outline& text) {
    const int unit = text.first_unit();
    if (unit == painter::no_statement) refuse_change(screen_text::error_updating);
    return unit;
}

// --- values ---

std::string in_quotes(std::string_view text, char preferred) {
    std::string quoted = painter::quoted_literal(text, preferred);
    if (quoted.empty()) refuse_change(screen_text::both_quotes);
    return quoted;
}

// `old` is a count and a character in quotes.
static std::string changed_repeat(std::string_view old, std::string_view text) {
    // Of `20'-'` this leaves `'-'`. The text `---` then gives `3'-'`, while `-=-` or an empty text
    // becomes an ordinary literal with the same quotes.
    const std::string_view quoted = old.substr(old.find_first_of("'\""));
    const bool same_character = !text.empty() && text.find_first_not_of(quoted.at(1)) == text.npos;
    return same_character ? std::to_string(text.size()).append(quoted) : in_quotes(text, quoted.front());
}

void rep_string(text_position place, std::string_view text) {
    const located_item item(place);
    const auto words = item.text.words_in(item.value);
    const bool translated = words.size() == 2 && words[0].id == kw_translate;
    if (item.statement.keyword == kw_option) {
        // `translate` stays only ahead of a new literal; for anything else the whole value is
        // replaced.
        const bool stays_translated = translated && text.find_first_of("'\"") == 0;
        painter::replace_words(stays_translated ? words[1].span : item.value, text);
        return;
    }
    // Lets through one word, or `translate` and one word, so `words.back()` below exists and is
    // the literal.
    if (words.size() != 1 && !translated) refuse_change(screen_text::error_updating);
    const painter::source_word& literal = words.back();
    const std::string old = atext.text(literal.span);
    if (literal.id == w_repeat)
        painter::replace_words(literal.span, changed_repeat(old, text));
    else if (literal.id == w_name || literal.id == w_macro)
        painter::replace_words(literal.span, text);
    else  // a string, or a word that stands for one, such as SPACE
        painter::replace_words(literal.span, in_quotes(text, old.starts_with('\'') ? '\'' : '"'));
}

void rep_expr(text_position place, std::string_view expression) {
    const located_item item(place);
    if (item.value.empty()) refuse_change(screen_text::error_updating);
    // A comment left open in the expression would swallow the rest of the statement.
    painter::replace_words(item.value, painter::with_comment_closed(expression));
}

// --- removal ---

void rem_stat(text_position place) {
    const located_item item(place);
    if (item.alone) {
        painter::remove_words(item.statement.span);
        return;
    }
    // An item without a position continues where the one before it ended.
    const std::optional<written_position> position = own_position(item);
    if (position && item.next && !item.next->find(kw_at_sign))
        painter::append_words(item.next->value.end, position_text(*position));
    // More than the word DISPLAY stays ahead of the next item, so its leading minus would be read
    // as a subtraction from what is there.
    if (item.next && item.text.words_in({item.statement.span.start, item.span.start}).size() > 1)
        painter::bracket_leading_minus(item.next->value);
    // Comes last: the changes above lie behind these words and leave their span right, whereas
    // removing first would shift the next item.
    painter::remove_words(item.span);
}

}  // namespace painter::screen
