// The statements of the list section, and those of them that are about columns and the order of lines.
#include "reports/list/list_section.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "enquiry/common/generator.h"
#include "language/compile_messages.h"
#include "language/type_words.h"
#include "lib/character_columns.h"
#include "lib/program_hooks.h"
#include "reports/list/section_words.h"

// Reads the statements of the list section into `section`, the columns and the measures in `sf`.
// read_section sets the defaults, opens the source, skips to the section and hands the first word
// of each statement to statement(), whose table picks the function that reads the rest. A function
// that refuses something calls reject, which skips the rest of that statement, so that reading
// goes on behind it. The height of the heading and the subtotals shown in lines depend on several
// statements in whatever order they come, so both are worked out after the loop.
list_section section;

// A maximum over the FIELD TITLE statements: titles of 1 and 3 lines give 3. read_section adds it
// to the title lines.
static int most_field_titles;  // the lines of the longest FIELD TITLE

// --- DISPLAY ---

static list_column* read_column_of() {
    skip_word(kw_of);
    return read_column();
}

static bool display_type(list_column& column) {
    skip_word(kw_is);
    const column_type type = enquiry_type_of_word(getword());
    if (type == column_type::none) return reject(ce_type_invalid);
    // The two sides are equal in the two wrong cases: a text type for a numeric column, and
    // another type for a text column.
    if (is_text_type(type) == column.numeric()) return reject(ce_picture_type_mismatch);
    column.shown.display_type = type;
    return true;
}

static void display_statement() {
    const word_id what = getword();
    if (what != kw_type && what != kw_pic) return void(reject(ce_syntax));
    list_column* const column = read_column_of();
    if (!column) return;
    if (what == kw_type)
        display_type(*column);
    else
        read_picture(column->shown, column->numeric());
}

// --- FIELD ---

static bool field_title() {
    list_column* const column = read_column_of();
    if (!column) return false;
    skip_word(kw_is);
    if (getword() != w_string) return reject(ce_alpha_literal_expected);
    title_lines lines;
    do {
        // The size is tested before the push, so a ninth line is taken and a tenth refused. The
        // lines gather in a local list, and a refused title leaves the column's own as they were.
        if (lines.size() == most_heading_lines) return reject(list_text::too_many_field_titles);
        if (text_columns(word) > longest_title_line) return reject(ce_field_title_too_large);
        lines.push_back(word);
    } while (skip_word(w_string));
    most_field_titles = std::max(most_field_titles, static_cast<int>(lines.size()));
    column->titles = std::move(lines);
    return column->own_titles = true;
}

static void field_order() {
    skip_word(kw_is);
    while (!at_statement_end()) {
        list_column* const column = read_column();
        // A column named twice keeps its first place: A B A gives A B.
        if (column && std::ranges::count(section.order, column) == 0) section.order.push_back(column);
    }
}

static void field_statement() {
    if (skip_word(kw_title))
        field_title();
    else if (getword() == kw_order)
        field_order();
    else
        reject(ce_syntax);
}

// --- lines and pages ---

static void no_statement() {
    if (getword() != kw_headings) return void(reject(ce_syntax));
    section.no_headings = true;
}

static void new_statement() {
    if (getword() != kw_page) return void(reject(ce_syntax));
    skip_word(kw_on);
    getset(section.new_page_sets.emplace_back());
}

static void suppress_statement() {
    while (!at_statement_end())
        if (list_column* const column = read_column()) column->suppressed = true;
}

static void unique_statement() {
    if (!skip_word(kw_record)) return void(getset(section.unique_sets.emplace_back()));
    // exchange sets the flag and gives its old value, so a second UNIQUE RECORD is refused before
    // it can add to `record_set`.
    if (std::exchange(section.unique_records, true)) return void(reject(ce_clause_duplicate));
    skip_word(kw_on);
    getset(section.record_set);
}

static void sort_statement() {
    // outerr reports without skipping, so the columns of a second SORT are still read and checked.
    if (!section.sort.empty()) outerr(ce_clause_duplicate);
    if (!skip_word(kw_on)) skip_word(kw_by);
    do {
        // DESCENDING holds for the one column behind it: after DESCENDING A B, B is ascending.
        const bool descending = skip_word(kw_descending);
        if (const list_column* const column = read_column()) section.sort.push_back({column, descending});
    } while (!at_statement_end());
}

static void report_statement() {
    constexpr int widest_screen = 255;
    if (getword() != kw_width) return void(reject(ce_syntax));
    skip_word(kw_is);
    // On a screen a width of 400 is cut to 255; elsewhere it stays 400.
    if (const std::optional<int> width = read_count(longest_line))
        sf.width = generator.on_screen() ? std::min(*width, widest_screen) : *width;
}

// --- the section ---

static void stray_end() {
    outerr(ce_conditional_nesting);
}

static void statement(word_id keyword) {
    static constexpr struct {
        word_id keyword;
        void (*read)();
    } statements[] = {
        {kw_title, title_statement},
        {kw_label, label_statement},
        {kw_no, no_statement},
        {kw_display, display_statement},
        {kw_field, field_statement},
        {kw_new, new_statement},
        {kw_suppress, suppress_statement},
        {kw_unique, unique_statement},
        {kw_sort, sort_statement},
        {kw_report, report_statement},
        {kw_total, total_statement},
        {kw_sub_total, subtotal_statement},
        {kw_set, set_statement},
        {kw_if, if_statement},
        {kw_else, stray_end},
        {kw_end, stray_end},
        {kw_end_if, stray_end},
    };
    for (const auto& known : statements)
        if (known.keyword == keyword) return known.read();
    reject(ce_statement_unknown);
}

// The line of a group shows its subtotal where nothing else breaks the group. A sum WITHIN limits is of many.
static void mark_subtotals_in_lines() {
    // Must run after all statements are read, since UNIQUE RECORD may come behind the SUBTOTAL
    // whose breaks are compared with its set.
    for (const subtotal_node& node : section.subtotals)
        node.column->shows_subtotal = section.unique_records && !node.column->suppressed &&
                                      node.limits.empty() && node.breaks == section.record_set;
}

// Without a source the extract is listed as it is. One that exists asks for more than that.
static void open_source() {
    if (open_section() == 0) return;
    // errno still belongs to open_section here; a call put before this test could change it.
    if (errno == ENOENT) return open_text(generator.source, "");
    dispmsg("%s '%s'", text_of(list_text::cant_open), generator.source.c_str());
    tidy_up(-1);
}

void read_section() {
    constexpr int usual_width = 132, usual_depth = 60;
    // The defaults are set before any statement is read, so that REPORT WIDTH can replace the
    // width.
    sf.width = usual_width;
    sf.depth = usual_depth;
    start_expressions();
    open_source();
    set_word_classes(list_classes);
    skip_to_section();
    while (take_any_word() != w_end) statement(wordid);

    // Without labels the column titles take at least one line. One title line and no FIELD TITLE
    // give 1 + 1 = 2; seven title lines and a field title of three give 10, which is more than the
    // array `heading` holds.
    section.heading_line_count =
        section.title_line_count + std::max(most_field_titles, section.has_labels ? 0 : 1);
    if (section.heading_line_count > most_heading_lines) err_msg(text_of(list_text::too_many_title_lines));
    mark_subtotals_in_lines();
}
