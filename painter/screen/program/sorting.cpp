/*
 * Builds a new text for the unit in `atext` in which statements stand in the order of their places
 * on the screen; `atext` itself isn't changed. One walk over the unit's statements gathers those
 * that may move, until a section or a statement that ends the sorting closes the run. The run is
 * then sorted and written, after the untouched text before it. Whatever stands between two
 * gathered statements travels with the first, so no text is dropped.
 */
#include "painter/screen/program/sorting.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "language/scanner.h"
#include "painter/common/text/directives.h"
#include "painter/common/text/splicing.h"
#include "painter/common/text/walker.h"
#include "painter/screen/model/model.h"
#include "painter/screen/reading/reading.h"
#include "painter/screen/rewriting/located_item.h"

namespace painter::screen {

using painter::atext;
using painter::section_kind;
using painter::statement;
using painter::statement_role;
using painter::text_position;

namespace {

// The span reaches from the statement's indentation to the next gathered statement, with the
// comments and other statements in between.
struct order_item {
    position at;
    painter::text_span span;
};

}  // namespace

static bool isgreater(const order_item& one, const order_item& other, sort_order order) {
    constexpr int same_column = 3;  // columns so near count as one
    const position a = one.at, b = other.at;
    if (order == sort_order::by_row) return std::pair(a.row, a.column) > std::pair(b.row, b.column);
    // Columns 10 and 13 count as one, so the row decides; 10 and 14 don't.
    return std::abs(a.column - b.column) > same_column ? a.column > b.column : a.row > b.row;
}

// "Near" is not transitive, so the order by column is whatever this very sort makes of it.
static void doshell(std::span<order_item> items, sort_order order) {
    const int count = static_cast<int>(items.size());
    for (int gap = count / 2; gap > 0; gap /= 2)
        for (int next = gap; next < count; ++next)
            for (int low = next - gap; low >= 0 && isgreater(items[low], items[low + gap], order); low -= gap)
                std::swap(items[low], items[low + gap]);
}

// The first that is written in it, whether or not that lies on the canvas.
static std::optional<position> position_of(const painter::outline& text, const statement& it) {
    const std::optional<written_position> written = position_in(text, {it.span.start, it.head_end});
    if (!written) return std::nullopt;
    const std::optional<int> row = get_coord(text, written->row), column = get_coord(text, written->column);
    // Without a value for both coordinates there is nothing to sort by, and the statement isn't
    // gathered.
    if (!row || !column) return std::nullopt;
    return position{*row, *column};
}

static bool changes_macros(const order_item& item) {
    // The first line holds the statement's own start and the last line belongs to what follows, so
    // only the lines between are looked at. An include counts because it may define macros.
    for (int index = item.span.start.line + 1; index < item.span.end.line; ++index) {
        if (!atext.line(index).starts_with('#')) continue;
        const std::string name = painter::directive_name(atext.line(index));
        if (name == "define" || name == "undef" || name == "include") return true;
    }
    return false;
}

namespace {

class sorter {
  public:
    sorter(word_id kind, sort_order order) : sorted_kind(kind), detail_order(order) {}
    std::string run();

  private:
    bool is_sorted_kind(const statement& it) const;
    bool ends_the_sorting(int index) const;
    const painter::conditional_lines* conditional_around(text_position place) const;
    void sort_taken();
    void write(painter::text_span span);
    void write_section(text_position end);

    const word_id sorted_kind;
    const sort_order detail_order;
    // Its positions refer to `atext`, which must not change while the sorter is in use.
    const painter::outline text = painter::walk_text();

    std::vector<order_item> taken;  // of the section in hand
    section_kind section = section_kind::none;
    std::string result;
    text_position written;  // where the text that was written last ends in the unit
};

}  // namespace

bool sorter::is_sorted_kind(const statement& it) const {
    // Before the detail section displays and boxes are sorted together, whatever kind was asked
    // for. Statements in the section after it are not sorted.
    if (it.section == section_kind::before) return it.keyword == kw_display || it.keyword == kw_box;
    return it.section == section_kind::detail && it.keyword == sorted_kind;
}

// A menu's option has no end word: a display that came to stand behind it would become its statement.
bool sorter::ends_the_sorting(int index) const {
    const statement& it = text[index];
    const bool is_open_option = it.keyword == kw_option && text.end_word(index) == painter::no_statement;
    return it.keyword == kw_confirm || it.role == statement_role::end ||
           (is_open_option && !is_sorted_kind(it));
}

const painter::conditional_lines* sorter::conditional_around(text_position place) const {
    const auto found =
        std::ranges::find_if(text.conditionals, [&](const auto& lines) { return lines.holds(place); });
    return found == text.conditionals.end() ? nullptr : &*found;
}

// No use of a macro may pass its definition: a statement that carries one stays, and the others sort around
// it.
void sorter::sort_taken() {
    const bool uses_macros = std::ranges::count(text.words, w_macro, &painter::source_word::id) > 0;
    for (auto first = taken.begin(); first != taken.end();) {
        // If the third of five statements carries a definition, the first two are sorted, the
        // third stays, and the last two are sorted. Where the unit uses no macro, nothing is fixed
        // and all are sorted as one run.
        const auto fixed = uses_macros ? std::find_if(first, taken.end(), changes_macros) : taken.end();
        doshell({first, fixed}, section == section_kind::before ? sort_order::by_row : detail_order);
        first = fixed == taken.end() ? fixed : fixed + 1;
    }
}

// Statements that shared a line and become strangers get a line each.
void sorter::write(painter::text_span span) {
    // A start other than the end of the last piece means that the two weren't neighbours in the
    // unit. Neighbours are joined just as they were.
    if (span.start != written && !result.empty() && !result.ends_with('\n')) result += atext.line_end();
    result += atext.text(span);
    written = span.end;
}

void sorter::write_section(text_position end) {
    if (taken.empty()) return;
    const auto* const conditional = conditional_around(end);
    // A run that would end within conditional lines stops where these start, or a moved statement
    // could take the opening directive away from the rest.
    end = conditional ? conditional->start : painter::with_indentation(end);
    taken.back().span.end = end;
    write({written, taken.front().span.start});
    sort_taken();
    // Empties `taken` as well, ready for the next run.
    for (const order_item& item : std::exchange(taken, {})) write(item.span);
    // Writes no text, but ends the line if the statement now last isn't the one that was last
    // before, and sets `written` to where the unit's text goes on.
    write({end, end});
}

std::string sorter::run() {
    bool is_sorting = true;
    for (const int index : text.children(text.first_unit())) {
        const statement& it = text[index];
        if (it.role == statement_role::section || ends_the_sorting(index)) {
            write_section(it.span.start);
            // After a confirm, an end or an open option nothing more is gathered until the next
            // section begins.
            is_sorting = it.role == statement_role::section;
        } else if (is_sorting && is_sorted_kind(it) && !conditional_around(it.span.start)) {
            const std::optional<position> at = position_of(text, it);
            // It stays in the span of the statement gathered before it, or in the untouched text
            // if there is none.
            if (!at) continue;
            const text_position start = painter::with_indentation(it.span.start);
            // Only now is it known how far the previous statement's span reaches; the last one of
            // a run gets its end in `write_section`.
            if (!taken.empty()) taken.back().span.end = start;
            taken.push_back({*at, {start, start}});
            section = it.section;
        }
    }
    write_section(atext.end());
    // Copies what follows the last run. If nothing was gathered, this is the whole text,
    // unchanged.
    write({written, atext.end()});
    return result;
}

std::string sorted_text(word_id kind, sort_order order) {
    return sorter(kind, order).run();
}

}  // namespace painter::screen
