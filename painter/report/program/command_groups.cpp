// Adds and removes command groups and rewrites the page options, by the outline of the whole source.
#include "painter/report/program/command_groups.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "lib/letter_case.h"
#include "lib/scoped_value.h"
#include "painter/common/text/splicing.h"

namespace painter::report {

// The position of the first matching name becomes the kind, so `group_kind` must keep the order of
// this table. Only the start is compared: "report header" is not taken for "header".
group_kind cmdgrp_id(std::string_view heading) {
    constexpr std::string_view names[] = {"report header", "header", "before",       "detail",
                                          "after",         "footer", "report footer"};
    const std::string text = lower_case(heading);
    const auto found = std::ranges::find_if(names, [&](auto name) { return text.starts_with(name); });
    return found == std::end(names) ? group_kind::other : static_cast<group_kind>(found - names);
}

bool has_heading(std::string_view heading) {
    // `ssect` keeps only a cut heading, so a long one is cut in the same way, at its last blank up
    // to index 502, or it would never be found.
    if (heading.size() > longest_heading) heading = heading.substr(0, heading.rfind(' ', longest_heading));
    return std::ranges::any_of(ssect, [&](const rpt_section& section) {
        return lower_case(section.heading) == lower_case(heading);
    });
}

// The entry of a section in the outline. Several may stand on one line.
static const statement* heading_of(const outline& text, int section) {
    if (section >= std::ssize(ssect)) return nullptr;
    const int line = ssect[static_cast<std::size_t>(section)].line;
    auto earlier = std::ranges::count(ssect.begin(), ssect.begin() + section, line, &rpt_section::line);
    for (const statement& entry : text.statements)
        if (entry.role == statement_role::section && entry.span.start.line + 1 == line && earlier-- == 0)
            return &entry;
    return nullptr;
}

// Behind the last section: the end of the text.
static text_position start_of(const outline& text, int section) {
    if (const statement* heading = heading_of(text, section)) return heading->span.start;
    if (section >= std::ssize(ssect)) return atext.end();
    // The outline has no entry for this section, so the start of its recorded line must do.
    return {ssect[static_cast<std::size_t>(section)].line - 1, 0};
}

static bool goes_before(std::string_view heading, std::string_view other) {
    const group_kind kind = cmdgrp_id(heading), others = cmdgrp_id(other);
    // Other kinds follow the order of `group_kind`. Two of the same kind give false, which puts a
    // new group behind its equals.
    if (kind != others || (kind != group_kind::before && kind != group_kind::after)) return kind < others;
    // "before group of a" has 3 blanks and goes before "before group of a b" with 4.
    return std::ranges::count(heading, ' ') < std::ranges::count(other, ' ');  // fewer fields
}

// A line that is too long could not be painted, so a long list of fields is continued.
static std::string heading_lines(std::string_view heading) {
    constexpr auto room = static_cast<std::size_t>(longest_line) - 2;
    std::string lines;
    while (heading.size() > room) {
        const std::size_t blank = heading.rfind(' ', room);
        // The blank gives way to the line break and the tab. The tab takes one column of the next
        // line, which `room` leaves free.
        lines.append(heading.substr(0, blank)).append("\n\t");
        heading.remove_prefix(blank + 1);
    }
    return lines.append(heading) + '\n';
}

// The source stands in for `atext` until the return, and `ssect` must describe that same source,
// since its line numbers give the place. When no section has to come later, the index is the size
// of `ssect` and the group goes to the end of the text.
std::string add_cmdgrp(std::string_view source, std::string_view heading) {
    const scoped_value whole_source(atext, line_store(source));
    const auto next = std::ranges::find_if(
        ssect, [&](const rpt_section& section) { return goes_before(heading, section.heading); });
    const text_position place = start_of(walk_text(), static_cast<int>(next - ssect.begin()));
    insert_lines_before(place, heading_lines(heading));
    return atext.text();
}

group_removal remove_cmdgrp(std::string_view source, int section) {
    const scoped_value whole_source(atext, line_store(source));
    const outline text = walk_text();
    const statement* heading = heading_of(text, section);
    // The group reaches up to the next heading, or to the end of the text behind the last one.
    const text_span group{with_indentation(start_of(text, section)),
                          with_indentation(start_of(text, section + 1))};
    const bool empty = heading && heading->head_end == heading->span.end &&
                       group.end <= text_position{group.start.line + 1, 0};
    // What stands before the heading on its line keeps that line's end.
    atext.splice(group, group.start.column > 0 && group.end.column == 0 ? atext.line_end() : "");
    return {atext.text(), empty};
}

namespace {

// `not_given` is the value that stands for a missing option. It differs for the font, where 0
// counts as given and -1 does not.
struct page_option {
    word_id keyword;
    const char* words;
    int page_options::*value;
    int not_given;
};
constexpr page_option page_option_table[] = {
    {kw_width, "width", &page_options::width, 0},
    {kw_depth, "depth", &page_options::depth, 0},
    {kw_length, "length", &page_options::length, 0},
    {kw_margin, "margin", &page_options::margin, 0},
    {kw_default, "default font is", &page_options::dfont, no_default_font},
};

}  // namespace

// The first statement of the option gets the value, and any further one goes. The last comes first, so that
// the places of the others hold.
static void rewrite_option(const page_option& option, int value) {
    const outline text = walk_text();
    const auto first_section = std::ranges::find(text.statements, statement_role::section, &statement::role);
    std::vector<text_span> given;
    // The search stops at the first section, so the same keyword further down is left alone.
    for (auto entry = text.statements.begin(); entry != first_section; ++entry)
        if (entry->keyword == option.keyword) given.push_back(entry->span);

    const bool is_set = value != option.not_given;
    const std::string words = std::string(option.words) + ' ' + std::to_string(value);
    // With three statements and a value to set, the third and the second go and the first is kept
    // for the new words. Without a value all three go.
    for (; given.size() > (is_set ? 1U : 0U); given.pop_back()) remove_words(given.back());
    if (!is_set) return;
    if (!given.empty())
        replace_words(given.front(), words);
    else
        insert_lines_before(first_section == text.statements.end() ? atext.end() : first_section->span.start,
                            words + '\n');
}

// Only options that differ from `options` are rewritten, so `options` must have been read from
// this source. Each rewrite walks the text again, because the one before may have moved the
// places.
std::string rewrite_options(std::string_view source, const page_options& wanted) {
    const scoped_value whole_source(atext, line_store(source));
    bool changed = false;
    for (const page_option& option : page_option_table) {
        if (wanted.*option.value == options.*option.value) continue;
        rewrite_option(option, wanted.*option.value);
        changed = true;
    }
    // Without a change the caller gets the source back as it came, not as `atext` would put it
    // together.
    return changed ? atext.text() : std::string(source);
}

}  // namespace painter::report
