// Takes a condition apart into comparisons, and puts it together again.
#include "enquiry/builder/where/condition_grid.h"

#include <algorithm>
#include <span>
#include <utility>

#include "enquiry/builder/where/typed_words.h"
#include "language/scanner.h"
#include "lib/character_columns.h"
#include "lib/text.h"

namespace zorenq {

// Translates between the lines of a where condition and a grid of cells. grid_of parts the words
// at OR into columns, add_conditions parts each of these at AND and resolves NOT and brackets,
// add_comparison splits what is left into field and condition, and place puts that in its row.
// Whatever does not fit this form makes the whole translation fail. condition_of goes the other
// way, column by column, and write_column adds the brackets and connectives. cell_text and cell_of
// convert a single cell to and from the one text that the user sees.
std::string cell_text(const grid_cell& cell) {
    std::string text;
    for (const std::string& condition : cell) {
        if (!text.empty()) text += cell_marker;
        text += condition;
    }
    return text;
}

grid_cell cell_of(std::string_view text) {
    // A marker inside a quoted string belongs to the value and must not split the cell.
    const std::vector<bool> in_string = string_places(text);
    grid_cell cell;
    for (std::size_t start = 0, end; start < text.size(); start = end + cell_marker.size()) {
        end = text.find(cell_marker, start);
        while (end != text.npos && in_string[end]) end = text.find(cell_marker, end + 1);
        // Without a further marker the end is npos; cut to the size, it makes this the last round.
        // In "> 1[AND]< 9" the first part ends at 3 and the next starts at 8. Blank parts are
        // dropped.
        end = std::min(end, text.size());
        if (const auto condition = trimmed(text.substr(start, end - start)); !condition.empty())
            cell.emplace_back(condition);
    }
    return cell;
}

// --- from words to comparisons ---

namespace {

using words = std::span<const typed_word>;

// The two halves of "sales not between 1 and 9" are "sales" and "NOT BETWEEN 1 AND 9".
struct comparison {
    std::string field, condition;
};
using comparisons = std::vector<comparison>;

}  // namespace

// Null for every other word, which add_comparison uses to recognise a relation.
static const char* relation_text(word_id id) {
    switch (id) {
        case kw_less_sign: return "<";
        case kw_less_equal: return "<=";
        case kw_greater_sign: return ">";
        case kw_greater_equal: return ">=";
        case kw_equal: return "=";
        case kw_not_equal: return "!=";
        case kw_between: return "BETWEEN";
        case kw_in: return "IN";
        case kw_like: return "LIKE";
        default: return nullptr;
    }
}

// The places of the words that stand in no brackets and are none.
static std::vector<std::size_t> outer_places(words text) {
    std::vector<std::size_t> places;
    // All kinds of brackets share one depth. In "a in ( 1 , 2 )" just the places 0 and 1 are
    // returned.
    int depth = 0;
    for (std::size_t at = 0; at < text.size(); at++) {
        const word_id id = text[at].id;
        if (id == kw_left_paren || id == kw_left_brace || id == kw_left_bracket)
            depth++;
        else if (id == kw_right_paren || id == kw_right_brace || id == kw_right_bracket)
            depth--;
        else if (depth == 0)
            places.push_back(at);
    }
    return places;
}

// The AND of a BETWEEN parts nothing.
static std::vector<words> parted_at(word_id connective, words text) {
    // There is always at least one part, so more than one means that the connective occurs. "a
    // between 1 and 5 and b = 2" gives words 0 to 4 and 6 to 8 when parted at AND.
    std::vector<words> parts;
    std::size_t start = 0;
    bool in_between = false;
    for (const std::size_t at : outer_places(text)) {
        if (text[at].id == kw_between) {
            in_between = true;
        } else if (in_between && text[at].id == kw_and) {
            in_between = false;
        } else if (text[at].id == connective) {
            parts.push_back(text.subspan(start, at - start));
            start = at + 1;
        }
    }
    parts.push_back(text.subspan(start));
    return parts;
}

// One character stands in single quotes and more in double ones, unless the string holds that quote.
static std::string requoted(const std::string& literal) {
    if (literal.size() < 2 || (literal[0] != '"' && literal[0] != '\'')) return literal;
    const std::string text = literal.substr(1, literal.size() - 2);
    return text.size() == 1 && text != "'" ? "'" + text + "'" : quoted(text);
}

static std::string text_of_words(words text) {
    std::string result;
    for (const typed_word& next : text) {
        // No blank goes before a square bracket or after an opening one, so the words of "sales [
        // 2 ]" become "sales[2]". Names in the field table are written that way, and place
        // compares them exactly.
        const bool in_subscript = next.id == kw_left_bracket || next.id == kw_right_bracket;
        if (!result.empty() && !in_subscript && result.back() != '[') result += ' ';
        result += next.id == w_string ? requoted(next.text) : next.id == kw_and ? "AND" : next.text;
    }
    return result;
}

// Field, perhaps NOT, relation and value; a second relation or any other NOT has no place in a cell.
static bool add_comparison(words text, bool negated, comparisons& column) {
    std::vector<std::size_t> relations, negations;
    for (const std::size_t at : outer_places(text)) {
        if (relation_text(text[at].id)) relations.push_back(at);
        if (text[at].id == kw_not) negations.push_back(at);
    }
    if (relations.size() != 1 || negations.size() > 1) return false;
    // A NOT must stand directly before the relation, where the field then ends. If the relation is
    // the first word, a NOT can only follow it; the subtraction wraps round and the next test
    // refuses.
    const std::size_t relation = relations[0], field_end = relation - negations.size();
    if (!negations.empty() && negations[0] != field_end) return false;
    if (field_end == 0 || relation + 1 == text.size()) return false;
    // Two negations cancel out: "not sales not between 1 and 9" becomes "BETWEEN 1 AND 9".
    if (!negations.empty()) negated = !negated;
    std::string condition = negated ? "NOT " : "";
    condition += text[relation].text == "<>" ? "<>" : relation_text(text[relation].id);
    column.push_back(
        {text_of_words(text.first(field_end)), condition + ' ' + text_of_words(text.subspan(relation + 1))});
    return true;
}

// A subquery in brackets is a value and not a condition. In "( a = 1 ) and ( b = 2 )" the AND
// stands outside, so the first and last bracket are not taken for a pair.
static bool is_bracketed_condition(words text) {
    return text.size() > 2 && text.front().id == kw_left_paren && text.back().id == kw_right_paren &&
           text[1].id != kw_select && outer_places(text).empty();
}

// NOT before several conditions would turn their AND into an OR, which a column can't hold.
static bool add_conditions(words text, bool negated, comparisons& column) {
    const std::vector<words> parts = parted_at(kw_and, text);
    // The outermost ORs have become columns already, so one found here comes from inside brackets,
    // as in "( a = 1 or b = 2 ) and c = 3", and has no place in a single column.
    if (parted_at(kw_or, text).size() > 1 || (negated && parts.size() > 1)) return false;
    return std::ranges::all_of(parts, [&](words part) {
        bool opposite = negated;
        for (; !part.empty() && part.front().id == kw_not; part = part.subspan(1)) opposite = !opposite;
        if (!is_bracketed_condition(part)) return add_comparison(part, opposite, column);
        return add_conditions(part.subspan(1, part.size() - 2), opposite, column);
    });
}

static bool place(const comparison& found, std::size_t column, condition_grid& grid, field_table& fields) {
    constexpr int longest_cell = 299;
    const auto row = static_cast<std::size_t>(std::ranges::find(fields, found.field, &offered_field::name) -
                                              fields.begin());
    if (row == fields.size()) {
        if (row > most_offered_fields) return false;
        fields.push_back({found.field, any_type, true});
        // The grid gets its row together with the table, as a row is found by the same index in
        // both.
        grid.emplace_back();
    }
    grid_cell& cell = grid[row][column];
    cell.push_back(found.condition);
    // The second limit is stricter by one because condition_of puts a blank between field and
    // condition: 298 columns become 299.
    return text_columns(cell_text(cell)) <= longest_cell &&
           text_columns(found.field + found.condition) < longest_cell;
}

std::optional<condition_grid> grid_of(const text_lines& condition, field_table& fields) {
    const std::vector<typed_word> text = words_of(condition);
    condition_grid grid(fields.size());
    if (text.empty()) return grid;
    // New rows go into a copy, which replaces the caller's table only when the whole condition has
    // been placed.
    field_table rows = fields;
    std::size_t count = 0, column = 0;
    for (const words alternative : parted_at(kw_or, text)) {
        comparisons found;
        if (!add_conditions(alternative, false, found)) return std::nullopt;
        // Each takes a line, so there are never more alternatives than columns.
        static_assert(most_where_lines <= criteria_columns);
        // Counted over all columns together, since condition_of needs at least one line for each
        // comparison.
        if ((count += found.size()) > most_where_lines) return std::nullopt;
        for (const comparison& next : found)
            if (!place(next, column, grid, rows)) return std::nullopt;
        column++;
    }
    fields = std::move(rows);
    return grid;
}

// --- from the grid to lines ---

static void write_column(const text_lines& conditions, text_lines& lines) {
    const bool several = conditions.size() > 1;
    for (const std::string& condition : conditions) {
        // Compared by address, so an equal condition further on is not taken for the first.
        const bool first = &condition == &conditions.front();
        if (!lines.empty()) lines.back() += first ? " OR" : " AND";
        // The closing marks come after the folding: a line of 70 can grow to 77 with two brackets
        // and " OR". Two conditions in one column and one in the next give "( ( a > 1 ) AND", "( a
        // < 9 ) ) OR" and "( b = 2 )".
        for (std::string& line : folded((first && several ? "( ( " : "( ") + condition, criteria_line_width))
            lines.push_back(std::move(line));
        lines.back() += " )";
    }
    if (several) lines.back() += " )";
}

// Empty columns add nothing, so a gap between columns is not kept, and an empty grid gives no
// lines rather than none. The limit counts folded lines: a long condition uses up several.
std::optional<text_lines> condition_of(const condition_grid& grid, const field_table& fields) {
    text_lines lines;
    for (std::size_t column = 0; column < criteria_columns; column++) {
        text_lines conditions;
        for (std::size_t row = 0; row < grid.size(); row++)
            for (const std::string& condition : grid[row][column])
                conditions.push_back(fields[row].name + ' ' + condition);
        write_column(conditions, lines);
    }
    if (lines.size() > most_where_lines) return std::nullopt;
    return lines;
}

}  // namespace zorenq
