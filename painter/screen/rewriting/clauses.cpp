// Rewrites, adds and removes the clauses of an item, its attribute words among them.
#include <algorithm>
#include <ranges>
#include <utility>

#include "language/scanner.h"
#include "painter/common/text/splicing.h"
#include "painter/screen/rewriting/located_item.h"

namespace painter::screen {

using painter::atext;
using painter::clause;

static bool is_one_of(word_id keyword, std::initializer_list<word_id> keywords) {
    return std::ranges::find(keywords, keyword) != keywords.end();
}

// These clauses are a keyword without a value. replace_as_typed therefore adds the bare word, and
// leaves one that is already there alone.
static bool is_flag(word_id keyword) {
    return is_one_of(keyword, {kw_optional, kw_upper_case, kw_lower_case, kw_blank_when_zero,
                               kw_blank_decimals_when_zero, kw_auto_return, kw_auto, kw_no_prompt});
}

static bool is_quote(char character) {
    return character == '"' || character == '\'';
}

// The words that a new value replaces. A prompt keeps its position, and a picture its ROUNDED.
static text_span value_of(const clause& old) {
    // For `prompt "Name" @5,10` this is just `"Name"`, so a new text leaves the position standing.
    // A clause without values falls back on all of its operands.
    const bool first_only = is_one_of(old.keyword, {kw_prompt, kw_picture}) && !old.values.empty();
    return first_only ? old.values.front() : old.operands;
}

// --- removing ---

// These take a position that follows them directly for their own.
static bool would_take_position(const located_item& item, const clause& before) {
    return item.statement.keyword != kw_confirm &&
           is_one_of(before.keyword, {kw_prompt, kw_title, kw_column_title, kw_help_screen});
}

// Moves the item's position up behind its value if only `parting` keeps it from being another clause's.
static bool rescue_position(const located_item& item, const clause& parting) {
    // `parting` must be an element of the item's own clauses, because its neighbours are reached
    // from its address. The first and the last lack one of them. In `name prompt "Name" help
    // "Text" @5,10`, removing the HELP would hand the position to the prompt, so it moves up
    // behind `name`.
    if (&parting == &item.clauses.front() || &parting == &item.clauses.back()) return false;
    const clause &before = (&parting)[-1], &behind = (&parting)[1];
    if (behind.keyword != kw_at_sign || !would_take_position(item, before)) return false;
    const std::optional<written_position> position = own_position(item);
    if (!position) return false;
    // The text is copied before the splice that removes it. The removal is the later place in the
    // text, so the end of the value is still right for the second splice.
    const std::string text = position_text(*position);
    painter::remove_words(behind.span);
    painter::append_words(item.value.end, text);
    return true;
}

// The item is stale afterwards, and the clause may still be there: the caller looks again.
static void remove_clause(const located_item& item, const clause& old) {
    if (rescue_position(item, old)) return;
    // Without this clause the next item would follow directly, and its leading minus would be read
    // as a subtraction. The next item lies behind, so changing it first leaves the span of `old`
    // right.
    if (item.next && &old == &item.clauses.back()) painter::bracket_leading_minus(item.next->value);
    // A confirm's position may stand behind its prompt, and it has to outlive the prompt's text.
    const bool keeps_position = item.statement.keyword == kw_confirm && old.keyword == kw_prompt;
    painter::remove_words(keeps_position ? text_span{old.span.start, value_of(old).end} : old.span);
}

static void remove_all(text_position place, word_id keyword) {
    // The item is located afresh in each round, because a removal makes its spans stale and may
    // have moved just the position. Repeated clauses go too.
    for (;;) {
        const located_item item(place);
        const clause* const old = item.find(keyword);
        if (!old) break;
        remove_clause(item, *old);
    }
    if (keyword != kw_at_sign) return;
    const located_item item(place);
    if (!own_position(item)) return;
    // With no `@` clause left, own_position can have found one only behind a confirm's prompt, so
    // the prompt exists. Its text stays, and what follows it is removed.
    const clause& prompt = *item.find(kw_prompt);
    const auto behind_text = item.text.words_in({value_of(prompt).end, prompt.span.end});
    painter::remove_words({behind_text.front().span.start, prompt.span.end});
}

// --- adding ---

static std::string_view rest_of_line(text_position place) {
    return atext.line(place.line).substr(place.column);
}

static void add_clause_line(text_position word_end, const std::string& text) {
    // This is a view into the text, so it has to be examined before anything is inserted.
    const std::string_view rest = rest_of_line(word_end);
    const std::size_t next = rest.find_first_not_of(" \t\r\n");
    // At the end of a line, or before a comment, the clause gets a line below, and the comment
    // stays beside its item. Otherwise the line is broken here, so that a comma and the items
    // behind it follow the new clause.
    if (next == rest.npos || rest.substr(next).starts_with("//"))
        painter::insert_lines_after(word_end, "\t\t" + text + "\n");
    else
        painter::insert_text(word_end, "\n\t\t" + text);
}

static text_position end_of_position(const located_item& item) {
    // Pictures and attribute words go directly behind the position, or behind the whole item when
    // it has none.
    const clause* const position = item.find(kw_at_sign);
    return position ? position->span.end : item.span.end;
}

// A picture runs up to the next blank, and would swallow a comma or a comment.
static void add_picture(const located_item& item, const std::string& text) {
    const text_position place = end_of_position(item);
    // At the very end of the text line nothing is found either, and a blank is added there too.
    const bool blank_follows = rest_of_line(place).find_first_of(" \t\r\n") == 0;
    painter::insert_text(place, " " + text + (blank_follows ? "" : " "));
}

static text_position end_of_first_line(const located_item& confirm) {
    // Starts from the CONFIRM word itself, so there is a place even when its clauses begin further
    // down. A clause that runs on to a later line doesn't count.
    text_position end = confirm.text.words[confirm.statement.first_word].span.end;
    for (const clause& each : confirm.clauses)
        if (each.span.end.line == end.line) end = each.span.end;
    return end;
}

void add_clause(const located_item& item, const std::string& text) {
    add_clause_line(item.statement.keyword == kw_confirm ? end_of_first_line(item) : item.span.end, text);
}

// --- the calls ---

void replace_as_typed(text_position place, word_id keyword, std::string_view typed) {
    // An empty value removes the clause. Otherwise a present clause has its value replaced, or
    // added when it has none, and a missing one is written anew.
    if (typed.empty()) return remove_all(place, keyword);
    const std::string value =
        keyword == kw_picture ? std::string(typed) : painter::with_comment_closed(typed);
    const located_item item(place);
    if (const clause* const old = item.find(keyword)) {
        if (is_flag(keyword)) return;
        if (value_of(*old).empty())
            painter::append_words(old->span.end, value);
        else
            painter::replace_words(value_of(*old), value);
        return;
    }
    const char* const name = keyword == kw_no_prompt ? "no-prompt" : getwid(keyword);
    // This relies on refuse_change not returning, as `name` is used right below.
    if (!name) refuse_change(screen_text::error_updating);
    const std::string text = is_flag(keyword) ? name : std::string(name).append(" ").append(value);
    keyword == kw_picture ? add_picture(item, text) : add_clause(item, text);
}

// The quote of the clause's present text.
static char quote_in_use(text_position place, word_id keyword) {
    const located_item item(place);
    const clause* const old = item.find(keyword);
    // A missing clause, or one whose value doesn't start with a quote, gets double quotes.
    return old && atext.text(value_of(*old)).starts_with('\'') ? '\'' : '"';
}

void replace(text_position place, word_id keyword, std::string_view value) {
    // Plain text for these four is put in quotes, in the style already there: Name over `'Old'`
    // becomes `'Name'`. A value that starts with a quote goes in as typed, and an empty one has to
    // stay empty, since that removes the clause.
    if (is_one_of(keyword, {kw_help, kw_value, kw_log, kw_prompt}) && !value.empty() && !is_quote(value[0]))
        replace_as_typed(place, keyword, in_quotes(value, quote_in_use(place, keyword)));
    else
        replace_as_typed(place, keyword, value);
}

// --- attributes ---

namespace {

struct attribute_word {
    attribute_bit bit;
    word_id keyword;
    const char* word;
};
// The order here is the order in the source. The words carry their own separating blank, except
// the last: bold with inverse gives `bold inverse`, while bold alone leaves a blank at the end,
// which rep_attr cuts off.
constexpr attribute_word attribute_words[] = {
    {attr_bold, kw_bold, "bold "},
    {attr_dim, kw_dim, "dim "},
    {attr_flash, kw_blink, "flash "},
    {attr_underline, kw_underline, "underlined "},
    {attr_background, kw_background, "background "},
    {attr_foreground, kw_foreground, "foreground "},
    {attr_inverse, kw_inverse, "inverse"},
};

// The letters have an order of their own, with inverse before background: inverse and background
// together give `IK`.
constexpr std::pair<attribute_bit, char> attribute_letters[] = {
    {attr_bold, 'B'},    {attr_dim, 'D'},        {attr_flash, 'L'},      {attr_underline, 'U'},
    {attr_inverse, 'I'}, {attr_background, 'K'}, {attr_foreground, 'F'},
};

}  // namespace

std::string full_attr(int attributes) {
    std::string words;
    for (const attribute_word& each : attribute_words)
        if (attributes & each.bit) words += each.word;
    return words;
}

std::string scr_attr(int attributes) {
    std::string letters;
    for (const auto& [bit, letter] : attribute_letters)
        if (attributes & bit) letters += letter;
    return letters;
}

static std::vector<const clause*> attribute_clauses(const located_item& item) {
    // The pointers lead into the item's clauses, so they are good no longer than the item.
    std::vector<const clause*> found;
    for (const clause& each : item.clauses)
        if (std::ranges::count(attribute_words, each.keyword, &attribute_word::keyword) != 0)
            found.push_back(&each);
    return found;
}

void rep_attr(text_position place, int attributes) {
    std::string words = full_attr(attributes);
    if (words.ends_with(' ')) words.pop_back();
    // One old clause stays if there are new words, to be overwritten where it stands. From `bold
    // dim` to underline, `dim` is removed and `bold` becomes `underlined`. Without attributes none
    // stays.
    for (const std::size_t staying = words.empty() ? 0 : 1;;) {
        const located_item item(place);
        const std::vector<const clause*> old = attribute_clauses(item);
        if (old.size() > staying) {
            remove_clause(item, *old.back());
            // The removal made the item and the pointers stale, so both are built again before the
            // next step.
            continue;
        }
        if (!old.empty())
            painter::replace_words(old.front()->span, words);
        else if (!words.empty())
            painter::append_words(end_of_position(item), words);
        return;
    }
}

}  // namespace painter::screen
