#include "painter/screen/program/sorting.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "painter/common/text/splicing.h"
#include "painter/common/text/walker.h"
#include "painter/screen/model/model.h"

namespace zorpaint {

using painter::atext;
using painter::section_kind;
using painter::statement;
using painter::statement_role;
using painter::text_position;

namespace {

struct order_item {
    position at;
    painter::text_span span;
};

bool isgreater(const order_item& one, const order_item& other, sort_order order) {
    constexpr int same_column = 3;  // columns so near count as one
    const position a = one.at, b = other.at;
    if (order == sort_order::by_row) return std::pair(a.row, a.column) > std::pair(b.row, b.column);
    return std::abs(a.column - b.column) > same_column ? a.column > b.column : a.row > b.row;
}

// "Near" is not transitive, so the order by column is whatever this very sort makes of it.
void doshell(std::vector<order_item>& items, sort_order order) {
    const int count = static_cast<int>(items.size());
    for (int gap = count / 2; gap > 0; gap /= 2)
        for (int next = gap; next < count; ++next)
            for (int low = next - gap; low >= 0 && isgreater(items[low], items[low + gap], order); low -= gap)
                std::swap(items[low], items[low + gap]);
}

// Of its first item that has one.
std::optional<position> position_of(const statement& it) {
    for (const canvas_cell object : painted.in_text_order) {
        const pnt_item& item = painted.item(object);
        if (painter::text_span{it.span.start, it.head_end}.holds({item.text_line, item.text_column}) &&
            item.at.row != 0)
            return item.at;
    }
    return std::nullopt;
}

class sorter {
  public:
    sorter(word_id kind, sort_order order) : sorted_kind(kind), detail_order(order) {}
    std::string run();

  private:
    bool is_sorted_kind(const statement& it) const;
    bool ends_the_sorting(int index) const;
    const painter::conditional_lines* conditional_around(text_position place) const;
    void write(painter::text_span span);
    void write_section(text_position end);

    const word_id sorted_kind;
    const sort_order detail_order;
    const painter::outline text = painter::walk_text();

    std::vector<order_item> taken;  // of the section in hand
    section_kind section = section_kind::none;
    std::string result;
    text_position written;  // where the text that was written last ends in the unit
};

bool sorter::is_sorted_kind(const statement& it) const {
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

// Statements that shared a line and become strangers get a line each.
void sorter::write(painter::text_span span) {
    if (span.start != written && !result.empty() && !result.ends_with('\n')) result += atext.line_end();
    result += atext.text(span);
    written = span.end;
}

void sorter::write_section(text_position end) {
    if (taken.empty()) return;
    const auto* const conditional = conditional_around(end);
    end = conditional ? conditional->start : painter::with_indentation(end);
    taken.back().span.end = end;
    write({written, taken.front().span.start});
    doshell(taken, section == section_kind::before ? sort_order::by_row : detail_order);
    for (const order_item& item : std::exchange(taken, {})) write(item.span);
    write({end, end});
}

std::string sorter::run() {
    bool is_sorting = true;
    for (const int index : text.children(text.first_unit())) {
        const statement& it = text[index];
        if (it.role == statement_role::section || ends_the_sorting(index)) {
            write_section(it.span.start);
            is_sorting = it.role == statement_role::section;
        } else if (is_sorting && is_sorted_kind(it) && !conditional_around(it.span.start)) {
            const std::optional<position> at = position_of(it);
            if (!at) continue;
            const text_position start = painter::with_indentation(it.span.start);
            if (!taken.empty()) taken.back().span.end = start;
            taken.push_back({*at, {start, start}});
            section = it.section;
        }
    }
    write_section(atext.end());
    write({written, atext.end()});
    return result;
}

}  // namespace

std::string sorted_text(word_id kind, sort_order order) {
    return sorter(kind, order).run();
}

}  // namespace zorpaint
