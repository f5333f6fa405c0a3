/*
 * Turns typing, retyping and swapping on the canvas into changes of the report's text. A cell
 * leads to a literal by its number, and the rewriter's calls replace its words and lay out the
 * report anew after each change, so numbers and references from before may no longer fit. put_char
 * either inserts into a literal, extends or joins those beside the cell, or adds one; a list of
 * marks remembers the added ones for later joins. A refusal is thrown, possibly after some
 * splices, and only the surrounding edit takes those back.
 */
#include "painter/report/editing/literals.h"

#include <algorithm>
#include <list>
#include <utility>

#include "lib/character_columns.h"
#include "lib/text.h"
#include "painter/common/text/splicing.h"
#include "painter/report/canvas/canvas.h"
#include "painter/report/editing/rows.h"

namespace painter::report {

// The reference points into the current layout: don't use it after a call that lays out again.
static const pnt_line& literal_of(canvas_cell object) {
    return painted.sline[object.number];
}

// --- which literals are new ---

static std::list<text_mark>& new_literals() {
    static std::list<text_mark> behind_their_quotes;
    return behind_their_quotes;
}

void forget_new_literals() {
    new_literals().clear();
}

static void note_as_new(canvas_cell literal) {
    const text_position start = literal_of(literal).word.start;
    // One column into the word, so that the mark lies inside the literal and not on its border
    // with the text before.
    new_literals().emplace_back(text_position{start.line, start.column + 1});
}

static bool is_new(canvas_cell literal) {
    return std::ranges::any_of(
        new_literals(), [&](const text_mark& mark) { return literal_of(literal).word.holds(mark.place); });
}

// --- typing ---

static void check_quote(const pnt_line& literal, std::string_view character) {
    if (character[0] == literal.quote) refuse(pnt_text::wrong_character);
}

// Where the character of a column begins.
static std::size_t place_in(std::string_view text, int column) {
    return text_in_columns(text, static_cast<std::size_t>(column)).size();
}

// A wide character needs each of its columns free, not just the first.
static void need_columns(int row, int column, std::string_view character) {
    for (int width = text_columns(character); width > 0; --width, ++column)
        if (column >= canvas_columns || is_item(cell_at(row, column))) refuse(pnt_text::no_room);
}

static void insert_into(canvas_cell object, int column, std::string_view character) {
    const pnt_line& literal = literal_of(object);
    if (const auto all = first_character(literal.text); literal.repeated && character != all)
        refuse(text_format(" %s '%s'", text_of(pnt_text::line_must_be_all), std::string(all).c_str()));
    check_quote(literal, character);
    // The rest of the literal moves right, so the room is needed behind its end: in `'ab' n col 3`
    // an x typed at canvas column 1 would push b into column 2, where n stands.
    need_columns(literal.row, column + run_length(literal.row, column), character);
    rep_string(object,
               std::string(literal.text).insert(place_in(literal.text, column - literal.column), character));
}

// The literal that survives keeps its clauses, so an older one wins over one just typed: with 'c'
// bold in column 3, typing "ab" from column 1 ends as 'abc' bold in column 1.
static void join(canvas_cell left, std::string_view between, canvas_cell right) {
    const std::string text = literal_of(left).text + std::string(between) + literal_of(right).text;
    if (is_new(left) && !is_new(right)) {
        const int column = literal_of(left).column;
        rep_string(right, text);
        rep_coord(right, column);
        // The deletion comes last, because it can renumber the literals and right would then name
        // another one.
        delete_item(left);
    } else {
        rep_string(left, text);
        delete_item(right);
    }
}

// A count of 5 gives 5"-", a count of 1 just "-" in its quotes. Larger counts are cut to
// longest_literal.
static std::string repeated_literal(std::string_view character, int count, char quote) {
    if (character[0] == quote) refuse(pnt_text::wrong_character);
    const std::string times = count > 1 ? std::to_string(std::min(count, longest_literal)) : "";
    return (times + quote).append(character) + quote;
}

// The literal in a cell beside the typed one, when it would take the character.
static canvas_cell taker(int row, int column, std::string_view character) {
    const canvas_cell object = cell_at(row, column);
    if (object.kind != literal_kind) return {};
    return literal_of(object).repeated && first_character(literal_of(object).text) != character
               ? canvas_cell{}
               : object;
}

void put_char(int row, int column, std::string_view character, int count) {
    const canvas_cell here = cell_at(row, column);
    if (here.kind == expression_kind) refuse(pnt_text::invalid_position);
    if (here.kind == literal_kind) return insert_into(here, column, character);
    need_columns(row, column, character);

    canvas_cell left, right;
    if (count == 1) left = taker(row, column - 1, character), right = taker(row, column + 1, character);
    // A repeated literal can't absorb other text, so it takes the character alone: a - typed
    // between 3'-' and 'ab' gives 4'-' and leaves 'ab' as it was.
    if (left && literal_of(left).repeated) right = {};
    if (right && literal_of(right).repeated) left = {};
    if (left || right) check_quote(literal_of(left ? left : right), character);
    if (left && right) {
        join(left, character, right);
    } else if (left) {
        rep_string(left, literal_of(left).text + std::string(character));
    } else if (right) {
        rep_string(right, std::string(character) + literal_of(right).text);
        // The text grew at its front, so it has to start one character earlier: 'b' in column 5
        // becomes 'ab' in column 4.
        rep_coord(right, column);
    } else if (character != " ") {
        const std::string written = repeated_literal(character, count, '"');
        // Asked before anything is spliced, and only here, since the other branches add no
        // literal.
        need_room_for(literal_kind);
        note_as_new(add_item(row, column, written));
    }
}

// The cell must hold a literal; its kind is not tested here.
void del_one(int row, int column) {
    const canvas_cell object = cell_at(row, column);
    const pnt_line& literal = literal_of(object);
    const std::size_t at = place_in(literal.text, column - literal.column);
    if (at == literal.text.size()) refuse(pnt_text::invalid_position);
    const std::size_t length = first_character(std::string_view(literal.text).substr(at)).size();
    // The last character takes the whole item with it, as rep_string refuses an empty text.
    if (literal.text.size() == length) return delete_item(object);
    rep_string(object, std::string(literal.text).erase(at, length));
}

// Up to the next item that has a column of its own; those without will make way.
static std::size_t room_for(const pnt_line& literal) {
    int end = canvas_columns;
    for (const canvas_cell other : items_on(literal.row))
        if (placed(other).column > literal.column && words_of(placed(other)).find(kw_col))
            end = std::min(end, placed(other).column);
    // At least its present width, so a literal that already overlaps its neighbour can still be
    // retyped.
    return static_cast<std::size_t>(std::max(end - literal.column, text_columns(literal.text)));
}

std::size_t retype(canvas_cell literal, std::string_view text) {
    const std::size_t length = text_in_columns(text, room_for(literal_of(literal))).size();
    // A blank text deletes the literal and counts as taken in full, unless the literal was that
    // same blank text already.
    if (text.find_first_not_of(' ') == text.npos && text != literal_of(literal).text) {
        delete_item(literal);
        return text.size();
    }
    rep_string(literal, text.substr(0, length));
    return length;
}

void retype_repeated(canvas_cell literal, std::string_view character, int count) {
    replace_words(literal_of(literal).word, repeated_literal(character, count, literal_of(literal).quote));
    relay();
    show_on_top(literal);
}

// --- swapping ---

void put_swap(canvas_cell first, canvas_cell second) {
    if (placed(first).column > placed(second).column) std::swap(first, second);
    // Copies, because the first rep_coord below replaces the layout they come from.
    const placed_item left = placed(first), right = placed(second);
    if (left.column == right.column) return;
    const int left_length = run_length(left.row, left.column);
    bool are_neighbours = left.row == right.row;
    for (int column = left.column + left_length; column < right.column; ++column)
        are_neighbours &= !is_item(cell_at(left.row, column));
    const int right_end = right.column + run_length(right.row, right.column);
    // 'abc' at canvas columns 9 to 11 and 'defgh' at 19 to 23: the right end is 24, so 'abc' goes
    // to 24 - 3 = 21 and 'defgh' to 9, with 7 blanks between them as before.
    std::pair<canvas_cell, int> moves[] = {{first, are_neighbours ? right_end - left_length : right.column},
                                           {second, left.column}};
    // In text order: the later one may follow the earlier.
    if (words_of(right).span.start < words_of(left).span.start) std::swap(moves[0], moves[1]);
    for (const auto& [object, column] : moves) rep_coord(object, column);
}

}  // namespace painter::report
