#include "painter/screen/rewriting/insertion.h"

#include <algorithm>

#include "painter/common/text/splicing.h"
#include "painter/screen/rewriting/located_item.h"

namespace painter::screen {

using painter::no_statement;
using painter::section_kind;
using painter::statement_role;

namespace {

// The unit's own statements and section words, without those in blocks.
struct unit_outline {
    painter::outline text = painter::walk_text();
    int unit = painted_unit(text);
    std::vector<int> entries = text.children(unit);

    unit_outline() {
        std::erase_if(entries, [this](int entry) { return text[entry].role == statement_role::end; });
    }

    bool is_procedure() const { return text[unit].keyword != kw_screen && text[unit].keyword != kw_menu; }

    // The indexes that follow are of words: the one that new lines go before.
    int end() const {
        const int end_word = text.end_word(unit);
        return end_word == no_statement ? text[unit].words_end : text[end_word].first_word;
    }
    std::optional<int> end_of(section_kind section) const;
    std::optional<int> open_confirm() const;
    text_position insert(int word, std::string_view heading, std::string_view lines) const;
};

}  // namespace

// No input may follow the confirm, wherever that stands.
std::optional<int> unit_outline::end_of(section_kind section) const {
    std::optional<int> end;
    for (const int entry : entries) {
        const painter::statement& each = text[entry];
        const bool own = each.section == section;
        if (end && !own) break;
        if (each.keyword == kw_confirm && (own || section == section_kind::detail)) return each.first_word;
        if (own) end = each.words_end;
    }
    return end;
}

// The section of a confirm without an end word, which would take a BEFORE behind it for its own.
std::optional<int> unit_outline::open_confirm() const {
    if (entries.empty()) return std::nullopt;
    const painter::statement& last = text[entries.back()];
    if (last.keyword != kw_confirm || text.end_word(entries.back()) != no_statement) return std::nullopt;
    return *std::ranges::find(entries, last.section, [this](int entry) { return text[entry].section; });
}

// New statements stay out of the #if lines around their neighbours, and of what lies behind the unit.
text_position unit_outline::insert(int word, std::string_view heading, std::string_view lines) const {
    const bool unit_ends = word == text[unit].words_end;
    const text_position previous = text.words[word - 1].span.start;
    std::optional<text_position> before;
    if (!unit_ends) before = text.words[word].span.start;
    for (const text_span& conditional : text.conditionals) {
        if (unit_ends && conditional.holds(previous)) before = conditional.end;
        if (!unit_ends && conditional.holds(*before) && !conditional.holds(previous))
            before = conditional.start;
    }
    const std::string all = std::string(heading).append(lines);
    const text_position start = before ? painter::insert_lines_before(*before, all)
                                       : painter::insert_lines_after(text.words[word - 1].span.end, all);
    return {start.line + (heading.empty() ? 0 : 1), static_cast<int>(lines.find_first_not_of(" \t"))};
}

text_position end_detail(std::string_view lines) {
    const unit_outline unit;
    if (const std::optional<int> end = unit.end_of(section_kind::detail)) return unit.insert(*end, "", lines);
    return unit.insert(unit.end(), unit.is_procedure() ? "" : "detail\n", lines);
}

text_position end_before(std::string_view lines) {
    const unit_outline unit;
    if (unit.is_procedure()) return end_detail(lines);
    if (const std::optional<int> end = unit.end_of(section_kind::before)) return unit.insert(*end, "", lines);
    const std::optional<int> open = unit.open_confirm();
    if (!open) return unit.insert(unit.end(), "before\n", lines);
    const painter::statement& first = unit.text[*open];
    const char* const resumption = first.role == statement_role::section ? "" : "detail\n";
    return unit.insert(first.first_word, "before\n", std::string(lines) + resumption);
}

}  // namespace painter::screen
