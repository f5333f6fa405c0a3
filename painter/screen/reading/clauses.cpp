// The clauses whose values the forms show, and the check that a statement has no clause of another kind.
#include <algorithm>
#include <span>

#include "language/accept_clauses.h"
#include "language/compile_messages.h"
#include "painter/common/parse_errors.h"
#include "painter/common/text/reader.h"
#include "painter/screen/model/screen_texts.h"
#include "painter/screen/reading/reading.h"

namespace painter::screen {

namespace {

// A clause without a value. A row fills either `attribute` or `flag` and leaves the other 0, so
// read_value_clause can OR both into the item without asking which it is.
struct bit_clause {
    word_id keyword;
    int attribute, flag = 0;
};
constexpr bit_clause bit_clauses[] = {
    {kw_foreground, attr_foreground},
    {kw_background, attr_background},
    {kw_bell, attr_bell},
    {kw_inverse, attr_inverse},
    {kw_underline, attr_underline},
    {kw_blink, attr_flash},
    {kw_dim, attr_dim},
    {kw_bold, attr_bold},
    {kw_optional, 0, clause_optional},
    {kw_lower_case, 0, clause_lower_case},
    {kw_upper_case, 0, clause_upper_case},
    {kw_auto_return, 0, clause_auto_return},
    {kw_blank_when_zero, 0, clause_blank_when_zero},
    {kw_blank_decimals_when_zero, 0, clause_blank_decimals},
    {kw_no_prompt, 0, clause_no_prompt},
    {kw_auto, 0, clause_auto},
};

// A clause whose operands are kept as they are written. The member pointer says where, so a new
// clause of this sort needs only a row in the table.
struct text_clause {
    word_id keyword;
    std::string clause_values::*value;
};
constexpr text_clause text_clauses[] = {
    {kw_help, &clause_values::help},
    {kw_when, &clause_values::when},
    {kw_default, &clause_values::default_value},
    {kw_allow, &clause_values::allow},
    {kw_disallow, &clause_values::disallow},
    {kw_time_out, &clause_values::time_out},
    {kw_security, &clause_values::security},
    {kw_look_up, &clause_values::look_up},
};

// clang-format off
constexpr word_id option_clauses[] = {
    kw_absolute_coordinates, kw_at_sign, kw_bitmap, kw_bitmap_focus, kw_bitmap_grayed, kw_bitmap_hover,
    kw_bitmap_pushed, kw_bold, kw_color, kw_default_button, kw_help, kw_hidden, kw_hot_key, kw_icon, kw_italic,
    kw_log, kw_no_aspect_ratio, kw_scale, kw_security, kw_text_position, kw_to, kw_underline, kw_when};
// The words that may stand directly behind ON in an ACCEPT; check_clauses reports another one as
// unknown.
constexpr word_id events[] = {
    kw_error, kw_help_key, kw_left_arrow, kw_right_arrow, kw_up_arrow, kw_down_arrow, kw_index};

}  // namespace

// clang-format on

static bool is_among(std::span<const word_id> ids, word_id id) {
    return std::ranges::find(ids, id) != ids.end();
}

// The message quotes the reader's current `word`, so the reader has to be put on the reported word
// first.
static void report_unknown(const painter::source_word& at) {
    read_word_at(at.span.start);
    painter::pmsg(text_of(screen_text::unknown_clause), word);
}

// Each starts at the word behind the clause's keyword.
static void check_look_up(const painter::source_word* next) {
    // A match counts as 1 and moves on by one word, so the small words are optional but have to
    // come in this order: "is not in" moves by three, "not" by one, and a name at once by none.
    for (const word_id small_word : {kw_is, kw_not, kw_in}) next += next->id == small_word;
    if (!painter::is_name(next->id)) report_at(next->span.start, ce_object_name_expected);
}

static void check_prompt(const painter::source_word* next) {
    next += next->id == kw_is;
    // A number can't be a prompt. A word with the `endclause` bit means that the value is missing,
    // because something else begins where it should be.
    if (next->id == w_number || (next->id & endclause))
        report_at(next->span.start, ce_alpha_literal_expected);
}

// Looks through the whole clause, since OCCURS and BY can stand anywhere in it, and wants a count
// behind each.
static void check_help_screen(const painter::source_word* next, painter::text_position end) {
    for (; next->span.start < end; ++next) {
        if (next->id != kw_occurs && next->id != kw_by) continue;
        // The count is one word on, or two with IS between: in "occurs is 5", next[1] is IS and
        // next[2] is the 5. A macro passes, as its value isn't known here.
        const painter::source_word& count = next[next[1].id == kw_is ? 2 : 1];
        if (count.id != w_number && count.id != w_macro)
            report_at(count.span.start, ce_numeric_literal_expected);
    }
}

// Stores the clause in the item and returns true, or returns false with the item untouched when
// the keyword is in neither table and isn't LOG. The caller then has to deal with the clause
// itself.
bool read_value_clause(const painter::outline& text, const painter::clause& clause, pnt_item& item) {
    clause_values& values = item.clauses;
    if (const auto bit = std::ranges::find(bit_clauses, clause.keyword, &bit_clause::keyword);
        bit != std::end(bit_clauses)) {
        item.attributes |= bit->attribute;
        values.bits |= bit->flag;
        return true;
    }
    if (const auto named = std::ranges::find(text_clauses, clause.keyword, &text_clause::keyword);
        named != std::end(text_clauses)) {
        // A clause given twice keeps the later text. `own_help` is only ever raised here, so a
        // clause behind HELP doesn't take it back.
        values.*named->value = source_words(text, clause.operands);
        values.own_help |= clause.keyword == kw_help;
        return true;
    }
    if (clause.keyword != kw_log) return false;
    // An operand that is no literal leaves the log text empty, and the clause still counts as
    // read.
    values.log = literal_text(text, clause.operands).value_or("");
    return true;
}

// Only reports; the item stays as it is. A statement other than ACCEPT is held against the list
// for options.
void check_clauses(const painter::outline& text, word_id statement, const painter::item& item) {
    // The two lists are arrays of different types, which ?: can't join, so one is made a span by
    // hand and the other follows.
    const std::span<const word_id> known =
        statement == kw_accept ? std::span<const word_id>(accept_clause_words) : option_clauses;
    for (const painter::clause& clause : item.clauses) {
        // The checks look at the words behind the keyword, so they need its place in the word list
        // and not just the clause.
        const painter::source_word* const first = &text.words[word_index(text, clause.span.start)];
        if (clause.keyword == kw_key && statement == kw_accept) continue;  // belongs to a LOOK-UP
        if (!is_among(known, clause.keyword)) {
            // A macro may stand for any clause, so it is not reported as an unknown one.
            if (first->id != w_macro) report_unknown(*first);
        } else if (clause.keyword == kw_on) {
            if (!is_among(events, first[1].id)) report_unknown(first[1]);
        } else if (clause.keyword == kw_look_up) {
            check_look_up(first + 1);
        } else if (clause.keyword == kw_prompt) {
            check_prompt(first + 1);
        } else if (clause.keyword == kw_help_screen) {
            check_help_screen(first + 1, clause.span.end);
        }
    }
}

}  // namespace painter::screen
