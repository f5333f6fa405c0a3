// Lays out one PRINT statement. The walker says where its items and clauses are; this gives them their
// places.
#include <algorithm>
#include <utility>

#include "language/compile_messages.h"
#include "lib/letters.h"
#include "lib/values/value_format.h"
#include "painter/common/parse_errors.h"
#include "painter/common/text/reader.h"
#include "painter/report/reading/reading.h"

namespace painter::report {

namespace {

// What the clauses of one item ask for, gathered before it is placed. `column` is empty both
// without COL and when its value is calculated; `nocando` tells the two apart.
struct item_clauses {
    int attributes = 0;
    std::optional<int> column;
    bool nocando = false;  // only the run time will know its place
    picture_clause picture;
    bool keeps_row = false;
};

}  // namespace

static std::optional<int> get_coord(const outline& text, const clause& column) {
    // More than one word is an expression, and a single name gives no whole number either: both
    // end as no column, which the caller takes as calculated.
    if (text.words_in(column.operands).size() != 1) return std::nullopt;
    set_text(column.operands.start);
    getword();
    return whole_number();
}

static picture_clause read_picture(const clause& its_clause) {
    set_text(its_clause.span.start);
    getword();
    const picture_clause picture = dopic(locals);
    // A computed picture is no error, although its text can't be checked here.
    if (!picture.valid && !picture.computed) merror(ce_picture_invalid);
    return picture;
}

// Laid out one below the other, only the two words NO NEW-LINE keep a row open.
static bool keeps_row(const outline& text, const clause& no_new_line) {
    return !session.mm || text.words_in(no_new_line.span).front().id == kw_no;
}

// Only its first word is known, so a column that it gives counts as calculated.
static void read_macro_clause(word_id first_word, item_clauses& found) {
    found.nocando |= first_word == kw_in || first_word == kw_col || first_word == kw_at_sign;
    found.keeps_row |= first_word == kw_no_new_line && !session.mm;
}

static item_clauses read_clauses(const outline& text, const item& words) {
    item_clauses found;
    for (const clause& next : words.clauses) {
        switch (next.keyword) {
            case kw_col:
                found.column = get_coord(text, next);
                found.nocando |= !found.column;
                break;
            // Even with plain numbers, as in `@1,1`, such an item isn't placed; its statement
            // still takes up a row.
            case kw_at_sign: found.nocando = true; break;
            case kw_bold: found.attributes |= attr_bold; break;
            case kw_underline: found.attributes |= attr_underline; break;
            case kw_pic: found.picture = read_picture(next); break;
            case kw_no_new_line: found.keeps_row |= keeps_row(text, next); break;
            case w_macro: read_macro_clause(text.words_in(next.span).front().macro_start, found); break;
            default: break;
        }
    }
    return found;
}

// The text in quotes or the repeated character, when that is all of the value.
static std::optional<pnt_line> read_literal(std::span<const source_word> value) {
    // TRANSLATE before a single literal doesn't make it an expression.
    if (value.size() == 2 && value.front().id == kw_translate) value = value.subspan(1);
    if (value.size() != 1 || (value[0].id != w_string && value[0].id != gw_dialect->repeat))
        return std::nullopt;
    pnt_line literal;
    literal.word = value[0].span;
    literal.repeated = value[0].id != w_string;
    const std::string written = atext.text(literal.word);
    // A repeated character such as 3'=' starts with its count, so the quote is taken from its end.
    literal.quote = literal.repeated ? written.back() : written.front();
    set_text(literal.word.start);
    getword();
    // The word as the reader delivers it, without quotes: 3'=' is drawn as ===.
    literal.text = word;
    return literal;
}

// `words` must not be empty. Clauses such as IN COL are not part of them, so an IN found here is
// the operator, as in `(n in {1, 2})`.
static pnt_expr read_expression(std::span<const source_word> words) {
    constexpr std::size_t longest_text = 59;
    set_text(words.front().span.start);
    const read_value value =
        getexpr(value_use::printed, std::ranges::count(words, kw_in, &source_word::id) > 0);
    pnt_expr expression;
    expression.text = value.text;
    // Cut behind the last blank among the first 59 characters, so that no word is split.
    if (value.text.size() > longest_text) expression.text.resize(value.text.rfind(' ', longest_text - 1) + 1);
    expression.desc = value.desc();
    expression.type = value.size.type;
    return expression;
}

// Returns whether the item keeps its row open.
static bool dis_expr(const outline& text, const item& words, int index, layout_place& place) {
    const auto value = text.words_in(words.value);
    if (index > 0 && !value.empty() && value.front().id == kw_no) {  // NO without its NEW-LINE
        set_text(value.front().span.end);
        getword();
        return merror(ce_syntax), false;
    }
    std::optional<pnt_line> literal = read_literal(value);
    pnt_expr expression = literal || value.empty() ? pnt_expr{} : read_expression(value);
    // Value and clauses are read before it is decided whether the item can be placed, so errors in
    // an item that only the run time places are reported too.
    const item_clauses clauses = read_clauses(text, words);
    // An item without a place can still keep the row open for the next PRINT.
    if (clauses.nocando || value.empty()) return clauses.keeps_row;

    // Columns start at 1, and one stays blank between items: 'ab' at column 1 leaves
    // `place.column` at 3, so the next item starts at 4. On a new row 0 + 1 gives column 1.
    const int column = clauses.column.value_or(place.column + 1);
    const int own_width =
        literal ? needed_columns(literal->text) : dispsize(expression.desc, expression.type);
    const int width = clauses.picture.size > 0 ? clauses.picture.size : own_width;
    // A picture sets how far the next item moves, but a literal is still drawn in its own width.
    // The canvas counts columns from 0 and includes the margin, hence the - 1.
    const placed_item where{.row = place.row,
                            .column = options.margin + column - 1,
                            .width = literal ? own_width : std::max(width, 1),
                            .attributes = clauses.attributes,
                            .statement = static_cast<int>(painted.statements.size()),
                            .index = index};
    place.column = column + width;
    if (literal) {
        // Assigns only the shared base part; the literal's text, quote and span stay.
        static_cast<placed_item&>(*literal) = where;
        painted.sline.push_back(std::move(*literal));
    } else {
        static_cast<placed_item&>(expression) = where;
        painted.sexpr.push_back(std::move(expression));
    }
    return clauses.keeps_row;
}

std::string report_clause(const outline& text, text_span words) {
    const auto all = text.words_in(words);
    // ON must be the last word but one, with the report's name behind it.
    if (all.size() < 2 || all[all.size() - 2].id != kw_on) return {};
    return " on " + atext.text(all.back().span);
}

void dodisplay(const outline& text, int statement_index, layout_place& place) {
    row_statement print;
    print.span = text[statement_index].span;
    // Returning here adds no statement and leaves `place` alone, so the next PRINT uses the same
    // row.
    const auto words = text.words_in(print.span);
    // Without items, or with a box, nothing is printed.
    if (words.size() < 2 || words[1].id == kw_box || words[1].id == kw_bitmap) return;
    print.row = place.row;
    print.items = items_of(text, statement_index);
    if (reading_enquiry()) place.column = 0;  // only a program goes on where the last PRINT has stopped
    for (int index = 0; const item& each : print.items) {
        // One item that keeps the row open is enough. `|=` doesn't short-circuit, so the later
        // items are laid out as well.
        print.leaves_open |= dis_expr(text, each, index++, place);
        if (const clause* const on = each.find(kw_on)) print.report = report_clause(text, on->span);
    }
    place.row_open = print.leaves_open;
    // While the row stays open, its column is kept for the next PRINT; otherwise the layout goes
    // to column 0 of the next row.
    if (!print.leaves_open) place = {.row = place.row + 1};
    print.next_row = place.row;
    // Comes last, because the items have already stored this index.
    painted.statements.push_back(std::move(print));
}

}  // namespace painter::report
