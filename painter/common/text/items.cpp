/*
 * Splits a statement's words into items and clauses by one pass from left to right, without
 * building expressions. `items_of` sets up an `item_reader` whose cursor runs from behind the
 * statement's word to the end of the statement's own words. Expressions are stepped over as
 * operands joined by operators; each clause keyword then decides which operands are taken with it.
 * The pass ends because each round moves the cursor by at least one word, even at words that fit
 * nowhere.
 */
#include "painter/common/text/items.h"

#include <algorithm>

#include "language/function_table.h"
#include "language/scanner.h"
#include "painter/common/text/source_words.h"

namespace painter {

namespace {

// A place among the words of a statement. Behind its last word there is only w_end.
struct word_cursor {
    const outline& text;
    int at, limit;

    // Looking past the limit gives w_end, so a test for a keyword fails there by itself and never
    // sees words of a nested statement.
    word_id peek(int ahead = 0) const { return at + ahead < limit ? text.words[at + ahead].id : w_end; }
    bool ended() const { return at >= limit; }
    bool take(word_id id) { return peek() == id && ++at; }

    // The end counts as a clause word, and it is tested first because the word at `at` is then not
    // the statement's. A macro counts by the keyword that its text begins with.
    bool at_clause_word() const {
        return ended() || ((peek() | text.words[at].macro_start) & (endclause | endstat)) != 0;
    }

    // From that word to the last one taken; without any, empty behind the word before.
    text_span since(int first) const {
        // Needs a word before `at`. The reader starts behind the statement's word, so there is
        // one.
        const text_position end = text.words[at - 1].span.end;
        return {at > first ? text.words[first].span.start : end, end};
    }
};

}  // namespace

// --- expressions ---

static void skip_brackets(word_cursor& words) {
    // The cursor must stand on an opening bracket. The three kinds share one count: `( a [ 1 ] )`
    // goes 1, 2, 1, 0 and stops behind the last. A bracket that is never closed runs to the limit.
    int open = 0;
    do {
        if (is_any(words.peek(), {kw_left_paren, kw_left_bracket, kw_left_brace})) open++;
        if (is_any(words.peek(), {kw_right_paren, kw_right_bracket, kw_right_brace})) open--;
        words.at++;
    } while (open > 0 && !words.ended());
}

// The bracket that follows belongs to the word just taken. A name right before one is a macro that isn't
// known.
static bool takes_arguments(const word_cursor& words) {
    // The caller has seen the opening bracket at `at`, so `peek(1)` is the word inside it, and
    // `f()` counts as a call whatever `f` is. For a plain name only the gap decides: `f(x)` is a
    // call, while in `f (x)` the bracket starts something new. Other words go by the function
    // table, or by their class when they aren't in it.
    const source_word& taken = words.text.words[words.at - 1];
    if (taken.id == w_name) return taken.span.end == words.text.words[words.at].span.start;
    if (taken.id == w_macro || taken.id == kw_if_then_else || words.peek(1) == kw_right_paren) return true;
    const func_entry* const function = find_function(taken.id);
    return function ? function->arguments[0] != arg_none : (taken.id & spl_classes.special) != 0;
}

// Some names of modes and functions start clauses elsewhere.
static bool starts_operand(const word_cursor& words) {
    // TO is refused so that `1 TO 5` falls into two expressions and the caller can take the TO
    // itself.
    const word_id id = words.peek();
    if (words.ended() || is_any(id, {kw_right_paren, kw_right_bracket, kw_right_brace, kw_to})) return false;
    return !words.at_clause_word() || is_any(id, {kw_next, kw_prev, kw_batch});
}

// Returns whether it moved, so a sign with nothing behind it counts as an operand too. Any word
// that doesn't end the expression is taken as one, whether or not it makes sense there.
static bool skip_operand(word_cursor& words) {
    const int first = words.at;
    while (words.take(kw_minus) || words.take(kw_not) || words.take(kw_translate)) {
    }
    if (!starts_operand(words)) return words.at > first;
    if (is_any(words.peek(), {kw_left_paren, kw_left_brace})) {
        skip_brackets(words);
        return true;
    }
    words.at++;
    if (words.peek() == kw_left_bracket || (words.peek() == kw_left_paren && takes_arguments(words)))
        skip_brackets(words);
    return true;
}

// Looks ahead over NOT and then ASCII or COLLATE, and moves only when an operator follows. For
// `NOT ASCII LIKE`, `ahead` becomes 2 and three words are taken; a NOT before anything else stays
// where it is. IN is an operator only before a bracket, since `IN COL` is a clause. BETWEEN needs
// no rule of its own: the AND between its bounds passes as an operator.
static bool take_operator(word_cursor& words) {
    int ahead = words.peek() == kw_not;
    ahead += is_any(words.peek(ahead), {kw_ascii, kw_collate});
    const word_id id = words.peek(ahead);
    const bool is_operator =
        is_any(id, {kw_plus, kw_minus, kw_star, kw_slash, kw_percent, kw_equal, kw_not_equal, kw_less_sign,
                    kw_less_equal, kw_greater_sign, kw_greater_equal, kw_like, kw_between, kw_and, kw_or}) ||
        (id == kw_in && is_any(words.peek(ahead + 1), {kw_left_paren, kw_left_brace}));
    if (is_operator) words.at += ahead + 1;
    return is_operator;
}

// Precedence doesn't matter, as only the end is wanted. Two operands side by side are two
// expressions: `a + b c` stops before `c`.
static void skip_terms(word_cursor& words) {
    while (skip_operand(words) && take_operator(words)) {
    }
}

// --- clauses ---

namespace {

// Serves one statement and is used up by reading it, as all methods move the same cursor. `found`
// is filled by the helpers while a clause is read and copied out at its end.
class item_reader {
  public:
    item_reader(const outline& text, int index, int limit)
        : words{text, text[index].first_word + 1, limit}, owner(index), keyword(text[index].keyword) {}

    std::vector<item> shown_items() {
        if (keyword == kw_box) return {box(words.at - 1)};
        // These forms of the statement show no items.
        if (words.peek() == kw_bitmap || (keyword == kw_print && words.peek() == kw_box)) return {};
        std::vector<item> items;
        if (words.take(kw_box)) items.push_back(box(words.at - 1));
        while (!words.ended()) items.push_back(one_item(false));
        return items;
    }

    // With `alone`, all further words are its clauses.
    item one_item(bool alone) {
        item result;
        const int first = words.at;
        // CONFIRM has no value, so a word that could start an expression is left to the clauses.
        if (keyword != kw_confirm) skip_terms(words);
        // Without this step `shown_items` would loop forever on such a word.
        if (words.at == first && !at_clause()) words.at++;  // a word that can start nothing
        result.value = words.since(first);
        while (!words.ended() && (alone || at_clause())) result.clauses.push_back(read_clause());
        result.span = words.since(first);
        return result;
    }

  private:
    bool at_clause() const {
        return words.at_clause_word() || (words.peek() == kw_no && words.peek(1) == kw_new_line);
    }

    bool at_next_item() const { return is_any(words.peek(), {w_name, w_string, w_repeat}); }

    // The cursor must stand right behind BOX, so that the value is that word alone. In a DISPLAY
    // the box ends where a name, a string or REPEAT starts the next item; elsewhere it takes all
    // the words left. `BOX @ 1 1 TO @ 5 20` gives two clauses, as TO is stepped over between them.
    item box(int box_word) {
        item result{.value = words.since(box_word), .clauses = {}, .span = {}, .is_box = true};
        while (!words.ended() && !(keyword == kw_display && at_next_item()))
            if (!words.take(kw_to)) result.clauses.push_back(read_clause());
        result.span = words.since(box_word);
        return result;
    }

    clause read_clause() {
        const int first = words.at;
        found = {};
        found.keyword = words.peek();
        // A clause with a block is taken whole from the outline. Its operands are left empty at
        // its end, because the words in the block belong to the statements there.
        if (const int block = clause_block_at(first); block != no_statement) {
            words.at = words.text[block].words_end;
            found.span = found.operands = words.since(first);
            found.operands.start = found.span.end;
            return found;
        }
        // The keyword is passed even when it is unknown, which keeps the callers' loops moving.
        words.at++;
        small_words();
        const int operands = words.at;
        read_operands();
        found.operands = words.since(operands);
        found.span = words.since(first);
        return found;
    }

    // `behind` leads from one direct child to the next, past all that is nested in it. The role
    // needs no test: the cursor's limit lies before the first child that is no clause block.
    int clause_block_at(int word_index) const {
        for (int index = owner + 1; index < words.text[owner].behind; index = words.text[index].behind)
            if (words.text[index].first_word == word_index) return index;
        return no_statement;
    }

    // Runs before the operands are read, because IN COL and NO NEW-LINE change the keyword that
    // `read_operands` switches on. LEVEL is taken before IS, as in `SECURITY LEVEL IS 5`, which
    // leaves 5 as the operand.
    void small_words() {
        if (found.keyword == kw_in && words.take(kw_col)) found.keyword = kw_col;
        if (found.keyword == kw_no && words.take(kw_new_line)) found.keyword = kw_no_new_line;
        if (found.keyword == kw_security) words.take(kw_level);
        if (found.keyword == kw_text_position) words.take(kw_at);
        words.take(kw_is);
        if (found.keyword == kw_fill) words.take(kw_with);
    }

    // Records a value only when there was something to step over, so `values` holds no empty spans
    // from here.
    bool value() {
        const int first = words.at;
        skip_terms(words);
        if (words.at > first) found.values.push_back(words.since(first));
        return words.at > first;
    }

    void two_values() {
        if (value()) value();
    }

    // A keyword that isn't listed takes no operands. What follows it is then read as the next
    // clause or item, so a keyword missing here would turn its operand into an item of its own.
    void read_operands() {
        switch (found.keyword) {
            case kw_at_sign:
            case kw_help_context:
            case kw_value: return two_values();
            case kw_to: return position();
            case kw_prompt:
            case kw_title:
            case kw_column_title: return title();
            case kw_pic: return picture();
            case kw_color: return colours();
            case kw_allow:
            case kw_disallow: return value_list();
            case kw_look_up: return look_up();
            case kw_help_screen: return help_screen();
            // Only a string belongs to LOG; any other word is left for what comes next.
            case kw_log: return void(words.peek() == w_string && value());
            case kw_fill: return fill();
            case w_macro:
                if (words.peek() == kw_left_paren) skip_brackets(words);
                return;
            default:
                if (is_any(found.keyword, {kw_col,          kw_default,        kw_help,
                                           kw_when,         kw_time_out,       kw_scale,
                                           kw_tag,          kw_font,           kw_section,
                                           kw_on,           kw_pitch,          kw_point,
                                           kw_security,     kw_icon,           kw_bitmap,
                                           kw_bitmap_focus, kw_bitmap_pushed,  kw_bitmap_grayed,
                                           kw_bitmap_hover, kw_default_button, kw_text_position,
                                           kw_hot_key,      kw_value_title}))
                    value();
        }
    }

    void position() {
        if (words.take(kw_at_sign)) two_values();
    }

    // In a DISPLAY, PROMPT only says what kind of text the item is.
    void title() {
        if (found.keyword == kw_prompt && keyword == kw_display) return;
        value();
        // Here an `@` behind the text places the title. In a DISPLAY BOX and in the other
        // statements it is left alone and becomes a clause of its own.
        if (keyword == kw_accept ||
            (keyword == kw_display && words.text.words[first_word() + 1].id != kw_box))
            position();
    }

    int first_word() const { return words.text[owner].first_word; }

    void picture() {
        if (words.take(w_raw))
            found.values.push_back(words.since(words.at - 1));
        else
            value();
        words.take(kw_rounded);
    }

    void colours() {
        value();
        // `COLOR a ON b` names two colours, but an ON before ERROR or one of the key words starts
        // a block and has to stay for the next clause.
        if (words.peek() != kw_on || opens_on_block(words.peek(1))) return;
        words.at++;
        value();
    }

    void fill() {
        if (!words.take(kw_leading)) words.take(kw_trailing);
        value();
    }

    // These are functions too, and so no clause words.
    bool at_case_clause() const {
        return is_any(words.peek(), {kw_upper_case, kw_lower_case, kw_justify}) &&
               words.peek(1) != kw_left_paren;
    }

    void value_list() {
        // `ALLOW 1 TO 5 7` gives the values 1, 5 and 7. A VALUE-TITLE's text is stepped over with
        // `skip_terms`, not `value`, so it is not listed among them.
        while (!at_case_clause() && value()) {
            if (words.take(kw_to)) value();
            if (!words.take(kw_value_title)) continue;
            words.take(kw_is);
            skip_terms(words);
        }
    }

    // Takes a run of names with `between` allowed anywhere in it. A macro belongs to the run
    // unless its text begins a clause or a statement.
    void names(word_id between) {
        while (words.take(w_name) || (!words.at_clause_word() && words.take(w_macro)) ||
               words.take(between)) {
        }
    }

    void on_index() {
        // Both words are checked before either is taken, since ON alone starts a different clause.
        if (words.peek() != kw_on || words.peek(1) != kw_index) return;
        words.at += 2;
        if (!words.take(w_number)) names(kw_desc);
    }

    void look_up() {
        // Has to come before `value`, which would take NOT for the sign of an expression.
        words.take(kw_not);
        words.take(kw_in);
        value();
        on_index();
        if (!words.take(kw_key)) return;
        words.take(kw_is);
        while (!at_case_clause() && value()) {
        }
    }

    void help_screen() {
        // Goes round once for each part, in whatever order they come, and ends at the first word
        // that starts none. The operands go into the clause's span but not into `values`.
        for (;;) {
            const word_id part = words.peek();
            if (!is_any(part, {kw_at_sign, kw_primary, kw_showing, kw_using, kw_occurs})) return;
            words.at++;
            if (!words.take(kw_is)) words.take(kw_same);
            if (part == kw_showing)
                names(w_string);
            else
                skip_terms(words);
            // `@` has a row and a column, so it needs a second expression.
            if (part == kw_at_sign) skip_terms(words);
            if (part != kw_primary) continue;
            on_index();
            if (words.take(kw_same) || words.take(kw_different)) names(w_name);
        }
    }

    word_cursor words;
    int owner;
    word_id keyword;
    clause found;  // the one being read
};

}  // namespace

// The statement's own words end where the first entry inside it starts that is no clause of it.
static int own_words_end(const outline& text, int index) {
    for (int inner = index + 1; inner < text[index].behind; inner = text[inner].behind)
        if (text[inner].role != statement_role::clause_block) return text[inner].first_word;
    return text[index].words_end;
}

// The pointer leads into `clauses` and is good only while the item lives and its clauses stay
// unchanged.
const clause* item::find(word_id keyword) const {
    const auto found = std::ranges::find(clauses, keyword, &clause::keyword);
    return found == clauses.end() ? nullptr : &*found;
}

std::vector<item> items_of(const outline& text, int statement_index) {
    // The test for `no_statement` has to come first, because the index is used right behind it.
    if (statement_index == no_statement || text[statement_index].role != statement_role::statement) return {};
    item_reader reader(text, statement_index, own_words_end(text, statement_index));
    const word_id keyword = text[statement_index].keyword;
    if (is_any(keyword, {kw_display, kw_print, kw_box})) return reader.shown_items();
    if (is_any(keyword, {kw_accept, kw_check_box, kw_radio_button, kw_option, kw_confirm}))
        return {reader.one_item(true)};
    return {};
}

int skip_expression(const outline& text, int word_index) {
    // Stops at the next statement word, so that a bracket left open can't run on into another
    // statement.
    int limit = word_index;
    while (limit < std::ssize(text.words) && !(text.words[limit].id & endstat)) limit++;
    word_cursor words{text, word_index, limit};
    skip_terms(words);
    return words.at;
}

}  // namespace painter
