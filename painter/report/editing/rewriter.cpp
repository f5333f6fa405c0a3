// Where a call splices more than once it goes from the end of the text to its start, so that the places that
// the last layout found stay true.
#include "painter/report/editing/rewriter.h"

#include <algorithm>
#include <cctype>
#include <ranges>
#include <utility>

#include "painter/common/text/reader.h"
#include "painter/common/text/splicing.h"
#include "painter/report/canvas/canvas.h"

namespace painter::report {

static void relay_showing(canvas_cell object) {
    relay();
    show_on_top(object);
}

// --- places among an item's clauses ---

bool is_statement_clause(const clause& its_clause) {
    return its_clause.keyword == kw_no_new_line || its_clause.keyword == kw_on ||
           its_clause.keyword == kw_section;
}

static bool is_attribute(const clause& its_clause) {
    return its_clause.keyword == kw_bold || its_clause.keyword == kw_underline;
}

static bool is_look(const clause& its_clause) {
    const word_id id = its_clause.keyword;
    return is_attribute(its_clause) || id == kw_dim || id == kw_inverse || id == kw_blink || id == kw_bell;
}

static text_position end_before(const item& words, std::vector<clause>::const_iterator next) {
    return next == words.clauses.begin() ? words.value.end : std::prev(next)->span.end;
}

// A new clause goes before those of the statement, or else before the last word that says how the item looks.
static text_position clause_place(const item& words) {
    auto next = std::ranges::find_if(words.clauses, is_statement_clause);
    if (next == words.clauses.end() && !session.mm)
        for (auto each = words.clauses.begin(); each != words.clauses.end(); ++each)
            if (is_look(*each)) next = each;
    return end_before(words, next);
}

// --- values ---

void rep_string(canvas_cell literal, std::string_view text) {
    const pnt_line& old = painted.sline[literal.number];
    if (text == old.text) return;
    if (text.size() > std::max<std::size_t>(old.text.size(), longest_literal)) refuse(pnt_text::no_room);
    const bool repeats = old.repeated && text.find_first_not_of(old.text.front()) == text.npos;
    const std::string written = repeats
                                    ? std::to_string(text.size()) + old.quote + old.text.front() + old.quote
                                    : quoted_literal(text, old.quote);
    if (text.empty() || written.empty()) refuse(pnt_text::wrong_character);
    replace_words(old.word, written);
    relay_showing(literal);
}

// One that starts with a minus could go on with what stands before it, instead of being an item.
void rep_expr(canvas_cell expression, std::string_view text) {
    const std::size_t expressions = painted.sexpr.size();
    replace_words(words_of(placed(expression)).value, with_comment_closed(text));
    relay();
    if (painted.sexpr.size() < expressions) refuse(pnt_text::error_updating);
    show_on_top(expression);
}

// --- clauses ---

// A picture runs up to the next blank: a comma right behind it would become part of it.
static void end_picture(text_position end) {
    if (!std::isspace(static_cast<unsigned char>(atext.line(end.line)[end.column]))) insert_text(end, " ");
}

void rep_pic(canvas_cell object, std::string_view picture) {
    const item& words = words_of(placed(object));
    const clause* const old = words.find(kw_pic);
    if (picture.empty()) {
        if (old) remove_words(old->span);
    } else if (words.find(kw_blank_when_zero) || words.find(kw_blank_decimals_when_zero)) {
        refuse(pnt_text::incompatible_clause);
    } else if (old && !old->values.empty()) {
        end_picture(replace_words(old->values.front(), picture));
    } else if (old) {
        end_picture(append_words(old->span.end, picture));
    } else {
        end_picture(append_words(clause_place(words), "pic " + std::string(picture)));
    }
    relay_showing(object);
}

std::string full_attr(int attributes) {
    return std::string(attributes & attr_bold ? "bold " : "") +
           (attributes & attr_underline ? "underlined" : "");
}

static int attribute_of(const clause& its_clause) {
    return its_clause.keyword == kw_bold        ? attr_bold
           : its_clause.keyword == kw_underline ? attr_underline
                                                : 0;
}

// The words that stay keep their spelling. One that comes joins the first of them, or takes its place.
void rep_attr(canvas_cell object, int attributes) {
    const item& words = words_of(placed(object));
    const int added = attributes & ~placed(object).attributes;
    const auto first = std::ranges::find_if(words.clauses, is_attribute);
    if (first == words.clauses.end() && added) append_words(clause_place(words), full_attr(added));
    for (const clause& each : words.clauses | std::views::reverse | std::views::filter(is_attribute)) {
        const bool stays = attributes & attribute_of(each);
        const std::string new_word = added == attr_bold ? "bold" : "underlined";
        if (&each != &*first || !added) {
            if (!stays) remove_words(each.span);
        } else if (!stays) {
            replace_words(each.span, new_word);
        } else if (added == attr_bold) {
            insert_text(each.span.start, full_attr(attr_bold));
        } else {
            append_words(each.span.end, new_word);
        }
    }
    relay_showing(object);
}

void rep_coord(canvas_cell object, int canvas_column) {
    if (placed(object).column == canvas_column) return;
    const int column = canvas_column - options.margin + 1;
    if (column < 1 || column > last_report_column) refuse(pnt_text::invalid_position);
    const item& words = words_of(placed(object));
    const auto backwards = words.clauses | std::views::reverse;  // of two, the last counts
    if (const auto old = std::ranges::find(backwards, kw_col, &clause::keyword); old != backwards.end())
        replace_words(old->operands, std::to_string(column));
    else
        append_words(clause_place(words), "in col " + std::to_string(column));
    relay_showing(object);
}

// In text order, so that an item without a column has followed its predecessor before its turn comes.
void rep_cols(int row, int column, int shift) {
    std::vector<std::pair<canvas_cell, int>> moves;
    for (const canvas_cell object : all_items())
        if (const placed_item& at = placed(object); at.row == row && at.column >= column)
            moves.emplace_back(object, at.column + shift);
    for (const auto& [object, target] : moves) rep_coord(object, target);
    fill_canvas();
}

void rep_skip(int number, int more_lines) {
    const rpt_skip& skip = painted.sskip[number];
    const int count = skip.count + more_lines;
    if (more_lines == 0) return;
    if (count < 1) refuse(pnt_text::error_updating);
    if (count > longest_skip && more_lines > 0) refuse(pnt_text::invalid_position);
    if (skip.number.empty())
        append_words(skip.number.end, std::to_string(count));
    else
        replace_words(skip.number, std::to_string(count));
    relay();
}

// --- removing ---

// In a program the two words NO NEW-LINE end an item: no clause can follow them.
static bool is_closed(const item& words) {
    if (words.clauses.empty() || reading_enquiry()) return false;
    set_text(words.clauses.back().span.start);
    return getword() == kw_no;
}

// The statement's clauses that stand at an item, as far as another item lacks them.
static std::string clauses_for(const item& heir, const item& words) {
    std::string text;
    for (const clause& each : words.clauses) {
        if (!is_statement_clause(each) || heir.find(each.keyword)) continue;
        set_text(each.span.start);
        const bool two_words = getword() == kw_no;
        const bool plain = each.span.start.line == each.span.end.line || !two_words;
        text += (text.empty() ? "" : " ") + (plain ? atext.text(each.span) : "no new_line");
    }
    return text;
}

static void remove_item(const std::vector<item>& items, int index) {
    const item& words = items[index];
    if (std::ranges::none_of(words.clauses, is_statement_clause)) {
        remove_words(words.span);
    } else if (index == 0) {
        const std::string kept = clauses_for(items.back(), words);
        if (!kept.empty()) append_words(items.back().span.end, kept);
        remove_words(words.span);
    } else if (const item& before = items[index - 1]; is_closed(before)) {
        const std::string kept = clauses_for(before, words);
        remove_words(words.span);
        if (!kept.empty()) append_words(end_before(before, std::prev(before.clauses.end())), kept);
    } else {
        for (const clause& each : words.clauses | std::views::reverse)
            if (!is_statement_clause(each)) remove_words(each.span);
        remove_words(words.value);
    }
}

void rem_stat(canvas_cell object) {
    const row_statement& print = painted.statements[placed(object).statement];
    if (print.items.size() == 1)
        remove_words(print.span);
    else
        remove_item(print.items, placed(object).index);
    relay();
}

}  // namespace painter::report
