// What a report needs to know of its enquiry: the selected fields, and those by which rows are ordered.
#include <algorithm>

#include "display/display.h"
#include "language/compile_messages.h"
#include "lib/scoped_value.h"
#include "painter/common/browsing/pick_list.h"
#include "painter/common/parse_errors.h"
#include "painter/common/text/reader.h"
#include "painter/report/model/texts.h"
#include "painter/report/reading/reading.h"

namespace painter::report {

// Without the name of an object before it, and as far as it counts.
static std::string column_name(std::string_view written) {
    return std::string(written.substr(written.find('.') + 1, name_length));
}

static const pnt_calc_field* selected(std::string_view name) {
    const auto found = std::ranges::find(scal, name, &pnt_calc_field::name);
    return found == scal.end() ? nullptr : &*found;
}

static void select_field(const std::string& name) {
    if (selected(name)) return;
    pnt_calc_field field = getfield(name);
    field.name = name;
    scal.push_back(std::move(field));
}

static void skip_subscript() {
    if (!take_word(kw_left_bracket)) return;
    getexpr(value_use::column, false);
    take_word(kw_right_bracket);
}

// --- the select list ---

// An item that starts with the current word, a name.
static void select_item() {
    const std::string name = column_name(word);
    const text_position start = word_span().start;
    skip_subscript();
    if (take_word(kw_equal)) {
        const read_value value = getexpr(value_use::column, true);
        scal.push_back({.name = name, .desc = value.desc(), .type = value.size.type});
        return;
    }
    set_text(start);
    if (getexpr(value_use::column, true).size.terms == 1) select_field(name);
}

// Returns the prefixes of the stars in it; that of a bare one is empty.
static std::vector<std::string> loadselect() {
    std::vector<std::string> stars;
    take_word(kw_distinct);
    while (!(peek_word() & endstat)) {
        const bool is_value =
            wordid == w_number || wordid == w_string || wordid == kw_left_paren || wordid & special;
        if (is_value) {
            getexpr(value_use::column, true);
        } else if (getword() == kw_star || (wordid == w_name && word.ends_with(".*"))) {
            stars.push_back(word.substr(0, std::max<std::size_t>(word.size(), 2) - 2));
        } else if (wordid == w_name) {
            select_item();
        } else {
            merror(ce_name_invalid);
            break;
        }
    }
    return stars;
}

// Behind FROM: a star stands for all fields of an object.
static void load_stars(const std::vector<std::string>& stars) {
    while (!(peek_word() & endstat)) {
        if (getword() != w_name) continue;
        const std::string alias = word;
        const std::string object = take_word(kw_equal) && take_word(w_name) ? word : alias;
        if (std::ranges::count(stars, "") == 0 && std::ranges::count(stars, alias) == 0) continue;
        for (const auto& entry : field_entries(-1, object).value_or(browse_entries{}))
            select_field(entry.name);
    }
}

// --- the lists of keys ---

void loadgroup() {
    const word_id keyword = wordid;
    field_list& list = keyword == kw_group ? groupby : keyword == kw_order ? orderby : sorton;
    const pnt_text kind = keyword == kw_group   ? pnt_text::group_by_field
                          : keyword == kw_order ? pnt_text::order_by_field
                                                : pnt_text::sort_on_field;
    if (!take_word(keyword == kw_sort ? kw_on : kw_by) && keyword != kw_sort)
        return void(merror(ce_statement_unknown));
    for (;;) {
        if (take_word(kw_ascending) || take_word(kw_asc) || take_word(kw_descending)) continue;
        if (!take_word(w_name)) return;
        const std::string name = column_name(word);
        if (const pnt_calc_field* const field = selected(name))
            list.push_back(*field);
        else if (reperror != error_reports::none)
            message("%s '%s' %s", text_of(kind), name.c_str(), text_of(pnt_text::not_in_select_list));
        skip_subscript();
    }
}

// Sub-selects and the later parts of a union deliver no fields of their own.
void read_enquiry_head(text_span head) {
    const scoped_value statements(endstat, enquiry_classes.endstat),
        clauses(endclause, enquiry_classes.endclause), functions(special, enquiry_classes.special);
    std::vector<std::string> stars;
    bool in_union = false;
    set_text(head.start);
    for (int depth = 0; getword() != w_end && word_span().start < head.end;) {
        consume();
        depth += (wordid == kw_left_paren) - (wordid == kw_right_paren);
        in_union |= depth == 0 && wordid == kw_union;
        if (depth > 0 || (in_union && wordid != kw_order)) continue;
        if (wordid == kw_select)
            stars = loadselect();
        else if (wordid == kw_from)
            load_stars(stars);
        else if (wordid == kw_group || wordid == kw_order)
            loadgroup();
    }
}

}  // namespace painter::report
