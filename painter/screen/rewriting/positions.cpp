// Rewrites positions. Only a coordinate that changes is touched, and one written in numbers that is moved and
// moved back has its old bytes again.
#include <algorithm>
#include <charconv>

#include "language/scanner.h"
#include "painter/common/text/splicing.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/rewriting/insertion.h"
#include "painter/screen/rewriting/located_item.h"

namespace painter::screen {

using painter::atext;
using painter::clause;
using painter::outline;

// --- reading ---

static std::optional<written_position> position_behind(const outline& text, int at_sign) {
    const int row = at_sign + 1, column = painter::skip_expression(text, row);
    const int end = painter::skip_expression(text, column);
    if (column == row || end == column) return std::nullopt;  // it is hidden in a macro
    const auto& words = text.words;
    return written_position{{words[row].span.start, words[column - 1].span.end},
                            {words[column].span.start, words[end - 1].span.end}};
}

std::optional<written_position> position_in(const outline& text, text_span span) {
    for (const painter::source_word& each : text.words_in(span))
        if (each.id == kw_at_sign) return position_behind(text, static_cast<int>(&each - text.words.data()));
    return std::nullopt;
}

std::optional<written_position> own_position(const located_item& item) {
    const clause* holder = item.find(kw_at_sign);
    if (!holder && item.statement.keyword == kw_confirm) holder = item.find(kw_prompt);
    return holder ? position_in(item.text, holder->span) : std::nullopt;
}

std::string position_text(const written_position& written) {
    return "@" + atext.text(written.row) + "," + atext.text(written.column);
}

// They may follow a plus sign. Empty when the coordinate starts with no number.
static text_span leading_digits(text_span coordinate) {
    const std::string text = atext.text(coordinate);
    const std::size_t first = text.starts_with('+') ? 1 : 0;
    const std::size_t end = std::min(text.find_first_not_of("0123456789", first), text.size());
    const auto [line, column] = coordinate.start;
    return {{line, column + static_cast<int>(first)}, {line, column + static_cast<int>(end)}};
}

// An expression is painted at the number that it starts with, or at 1.
static int shown_value(text_span coordinate) {
    const std::string digits = atext.text(leading_digits(coordinate));
    int value = 1;
    std::from_chars(digits.data(), digits.data() + digits.size(), value);
    return std::max(value, 1);
}

static position shown_position(const written_position& written) {
    return {shown_value(written.row), shown_value(written.column)};
}

// --- writing ---

static int checked(int coordinate) {
    constexpr int highest = 255;  // the compiler's, for rows and columns
    if (coordinate < 1 || coordinate > highest) refuse_change(screen_text::invalid_position);
    return coordinate;
}

std::string make_coord(int row, int column) {
    return "@" + std::to_string(checked(row + 1)) + "," + std::to_string(checked(column + 1));
}

std::string coord_of(position place) {
    const position written = curr_scr->as_written(place);
    return make_coord(written.row - 1, written.column - 1);
}

// A fraction and leading zeros stay. An expression without a number in front becomes an offset.
static void set_coordinate(text_span coordinate, int value) {
    if (value == shown_value(coordinate)) return;
    const text_span number = leading_digits(coordinate);
    const std::string old = atext.text(number);
    std::string digits = std::to_string(checked(value));
    if (old.empty()) {
        painter::insert_text(coordinate.start, digits + " + ");
        return;
    }
    if (old.starts_with('0') && digits.size() < old.size()) digits.insert(0, old.size() - digits.size(), '0');
    atext.splice(number, digits);
}

// Like everything here it works from the end of the text backwards, so that the spans in hand stay right.
static void new_coord(const std::optional<written_position>& written, position place) {
    if (!written) refuse_change(screen_text::error_updating);
    set_coordinate(written->column, place.column);
    set_coordinate(written->row, place.row);
}

static void shift(const std::optional<written_position>& written, int rows, int columns) {
    if (!written) refuse_change(screen_text::error_updating);
    const position old = shown_position(*written);
    new_coord(written, {old.row + rows, old.column + columns});
}

// --- items ---

void rep_coord(text_position place, position target) {
    const located_item item(place);
    const std::optional<written_position> written = own_position(item);
    if (written || item.statement.keyword != kw_confirm || item.find(kw_at_sign))
        return new_coord(written, curr_scr->as_written(target));
    if (item.find(kw_auto)) refuse_change(screen_text::invalid_position);
    add_clause(item, coord_of(target));
}

static const clause* prompt_clause(const located_item& field) {
    for (const clause& each : field.clauses)
        if ((each.keyword == kw_prompt || each.keyword == kw_title || each.keyword == kw_column_title) &&
            !each.values.empty())
            return &each;
    return nullptr;
}

// By the distance, because an object doesn't always start at the position that is written.
void move_object(canvas_cell object, position target) {
    const position from = object_position(object);
    const int rows = target.row - from.row;
    int columns = target.column - from.column;
    if (rows == 0 && columns == 0) return;
    if (object.kind == confirm_object)
        return rep_coord(place_of(object), {target.row, target.column - painted.sconf.indent_when_placed()});
    // The window's left edge may have pushed it off its anchor.
    if (const int before = cells_before_anchor(object); before > 0 && columns != 0)
        columns = target.column + before - painted.item(object).at.column;
    const located_item item(place_of(object));
    if (const clause* const prompt = object.kind == prompt_object ? prompt_clause(item) : nullptr)
        if (const auto own = position_in(item.text, prompt->span)) return shift(own, rows, columns);
    if (!own_position(item)) refuse_change(screen_text::error_updating);
    for (auto each = item.clauses.rbegin(); each != item.clauses.rend(); ++each)
        if (each->keyword == kw_at_sign || each->keyword == kw_to)  // a button has two corners
            shift(position_in(item.text, each->span), rows, columns);
}

// --- boxes ---

// The indexes of the `@` words.
static std::vector<int> positions_in(const outline& text, text_span span) {
    std::vector<int> found;
    for (const painter::source_word& each : text.words_in(span))
        if (each.id == kw_at_sign) found.push_back(static_cast<int>(&each - text.words.data()));
    return found;
}

static bool is_origin(const outline& text, int at_sign) {
    const int before = at_sign - (text.words[at_sign - 1].id == kw_to ? 2 : 1);
    return text.words[before].id == kw_relative;
}

static std::vector<int> window_corners(const outline& text) {
    const painter::statement& unit = text[painted_unit(text)];
    std::vector<int> corners = positions_in(text, {unit.span.start, unit.head_end});
    std::erase_if(corners, [&](int at_sign) { return is_origin(text, at_sign); });
    const auto opens_window = [&](int at_sign) { return text.words[at_sign - 1].id == kw_window; };
    corners.erase(corners.begin(),
                  std::ranges::find_if(corners, opens_window));  // a PROMPT's may precede them
    return corners;
}

void rep_box(text_position place, position first, position opposite) {
    const located_item box(place);
    std::vector<int> corners = positions_in(box.text, box.span);
    if (corners.empty()) corners = window_corners(box.text);
    if (!box.is_box || corners.size() < 2) refuse_change(screen_text::error_updating);
    new_coord(position_behind(box.text, corners[1]), curr_scr->as_written(opposite));
    new_coord(position_behind(box.text, corners[0]), curr_scr->as_written(first));
}

// --- areas ---

// The others say where something stands on a report, on a help screen or on the whole display.
static bool is_on_canvas(const outline& text, int at_sign) {
    const text_position place = text.words[at_sign].span.start;
    const int index = text.statement_at(place);
    if (text[index].keyword == kw_print || is_origin(text, at_sign)) return false;
    for (const painter::item& item : painter::items_of(text, index))
        for (const clause& each : item.clauses)
            if (each.keyword == kw_help_screen && each.span.holds(place)) return false;
    return true;
}

// An object lies in an area when its first cell does, wherever its `@` is.
static position first_cell(const painter::statement& holder, position at) {
    if (holder.keyword == kw_confirm) return {at.row, painted.sconf.first_column_at(at.column)};
    for (const canvas_cell object : painted.in_text_order)
        if (painted.item(object).at == at && cells_before_anchor(object) > 0 &&
            holder.span.holds(place_of(object)))
            return object_position(object);
    return at;
}

void rep_all_coord(canvas_area area, int rows, int columns) {
    const outline text = painter::walk_text();
    const std::vector<int> all = positions_in(text, text[painted_unit(text)].span);
    for (auto at_sign = all.rbegin(); at_sign != all.rend(); ++at_sign) {
        const std::optional<written_position> written = position_behind(text, *at_sign);
        if (!written || !is_on_canvas(text, *at_sign)) continue;
        const position at = curr_scr->on_canvas(shown_position(*written));
        if (area.holds(first_cell(text[text.statement_at(written->row.start)], at)))
            shift(written, rows, columns);
    }
}

}  // namespace painter::screen
