// A web page has no pages of its own: only PAGE starts one there, and empty lines are left out. Its place is
// counted in `sf` all the same, where expressions find it.
#include "reports/report/printing.h"

#include <algorithm>
#include <span>
#include <string>
#include <utility>

#include "compiler/expressions/expressions.h"
#include "enquiry/common/generator.h"
#include "lib/letters.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/pictures.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "reports/report/values.h"

namespace rpt {

// Puts items into the current line and lines onto pages, in `sf` or on a web page. print formats
// an item, places it and calls skip when the item ends its line; skip ends lines and calls page
// once the depth is passed. page runs the footer and header sections through proc, and their items
// come back to print. The flags in `sf` tie this together: sf_line_pending marks a line with items
// not yet ended, sf_page_fresh a web page without lines, and sf_no_page_check keeps page from
// being called again by its own sections.
bool firsttime = true, title_line = false;

static int rcol = 1;  // where an item without a column goes

// --- lines of a web page ---

static std::u32string html_line;  // of column_letters
static html_columns html_row;
static bool is_page_title;  // a line of the page header that doesn't fit the table's columns

static std::string table_cell(const char* align, std::string_view text) {
    return firsttime ? html_heading_cell(htm, text) : html_report_cell(htm, align, text);
}

static void put_html(std::size_t first, std::size_t room, const std::string& text, bool is_number) {
    // The line grows with blanks as far as the item reaches: column 10 with room for 5 makes it at
    // least 14 letters long. An item further left overwrites what is there.
    html_line.resize(std::max(html_line.size(), first + room), U' ');
    put_letters(std::span(html_line).subspan(first, room), text);
    if (generator.form != output_form::html_table) return;
    const int column = static_cast<int>(first) + 1;
    // `first` counts from 0, the table's columns from 1.
    if (sf.flags & sf_in_header && !report.table_columns.contains(column)) is_page_title = true;
    html_row[column] = table_cell(is_number ? "RIGHT" : "LEFT ", text);
}

static void write_plain_line(const std::string& line) {
    if (!htm.preformatted_open) html_set_fixwidth(htm);
    if (!htm.font_open) html_setfont(htm, title_line ? htm.heading : htm.table);
    html_text(htm, line);
    // The font otherwise stays open for the lines that follow. A title line closes it, so that the
    // next line chooses again by `title_line`.
    if (title_line) html_fin_font(htm);
    if (firsttime) html_newline(htm);
}

// Writes the collected line in one of three ways: as text, as a title across the table, or as a
// row of cells. A blank line writes nothing, but the state is still reset for the next one.
static void skip_ex() {
    std::string line = text_in(html_line);
    if (!strip_trail(line).empty()) {
        if (generator.form == output_form::html_text)
            write_plain_line(line);
        else if (title_line || is_page_title)
            html_title_line(htm, line);
        else
            html_write_row(htm, html_row, table_cell("LEFT ", " "));
    }
    html_line.clear();
    // The next row starts from the table's columns, so that one without an item keeps its place.
    html_row = report.table_columns;
    is_page_title = false;
}

// --- lines and pages ---

static void end_line() {
    if (generator.is_html()) {
        skip_ex();
        ++sf.line_no;
        // On a web page nothing goes through put_sf or skip_sf, so the line count and the flags
        // are kept here, for blank lines too.
        sf.flags &= ~(sf_line_pending | sf_page_fresh);
    } else {
        if (sf.flags & sf_line_pending) put_sf(sf);
        skip_sf(sf, 1);
    }
    rcol = 1;
    check_output();
}

static void end_pending_line() {
    if (sf.flags & sf_line_pending) end_line();
}

// Depth 0 turns the check off. So does sf_no_page_check, under which the page's own header and
// footer may pass the depth.
static bool is_beyond_page(int line) {
    return report.depth > 0 && line > report.depth && !(sf.flags & sf_no_page_check) && !generator.is_html();
}

static void turn_page() {
    if (!generator.is_html()) {
        page_sf(sf);
    } else if (!(sf.flags & sf_page_fresh)) {
        // A second PAGE without a line between finds the page still fresh, and the number stays as
        // it is.
        ++sf.page_no;
        sf.line_no = 1;
        sf.flags |= sf_page_fresh;
    }
}

static void page_foot() {
    proc(report.page_footer.body);
    // A footer whose last item keeps its line would otherwise leave that line to the next page.
    // The totals are reset once the body has printed them.
    end_pending_line();
    reset_aggr(report.page_footer.aggregates);
}

static void page_head() {
    title_line = false;
    sf.flags |= sf_in_header;
    proc(report.page_header.body);
    sf.flags &= ~sf_in_header;
}

void page(bool no_header, bool no_footer) {
    end_pending_line();
    // Set before the footer and cleared after the header. Both print through skip, which would
    // otherwise turn the page again in the middle of turning it.
    sf.flags |= sf_no_page_check;
    // A page without lines gets no footer, as with a PAGE at the very start of a web report.
    if (!no_footer && !(sf.flags & sf_page_fresh)) page_foot();
    turn_page();
    if (!no_header) page_head();
    sf.flags &= ~sf_no_page_check;
    rcol = 1;
}

void skip(int lines) {
    for (; lines > 0; --lines) {
        end_line();
        if (is_beyond_page(sf.line_no)) return page();
    }
}

void skip_to(int line) {
    if (generator.is_html()) return end_pending_line();
    if (is_beyond_page(line)) return page();
    // A line already passed is looked for on the next page. Inside a page header or footer the
    // page can't turn, and such a target does nothing.
    if (line < sf.line_no && !(sf.flags & sf_no_page_check)) page();
    while (sf.line_no < line) end_line();
    rcol = 1;
}

void need(int lines) {
    if (is_beyond_page(sf.line_no + lines - 1)) page();
}

void start_rep() {
    sf.width = report.width;
    sf.depth = report.depth;
    sf.length = report.length;
    sf.margin = report.margin;
    sf.def_attr = report.default_font;
    sf.form_type = report.form_type;
    open_output();
    if (!generator.is_html()) return;
    sf.page_no = sf.line_no = 1;
    // The first PAGE then prints no footer and stays on page 1.
    sf.flags |= sf_page_fresh;
    html_row = report.table_columns;
    if (!report.have_rep_title) html_title_line(htm, report_title());
}

void finish_rep() {
    end_pending_line();
    // The last screen page is turned without header and footer, unless nothing stands on it.
    if (generator.on_screen() && sf.line_no > 1) page(true, true);
}

// --- items ---

static std::string formatted(const rpt_print_item& item) {
    // A total that has taken in no value prints as a blank and not as a number. This holds where
    // the item is the bare aggregate, not for one inside an expression.
    if (item.only_aggregate && !has_value(*item.only_aggregate)) return " ";
    evaluate(item.value);
    // Empties the stack at once; the entry at `top` is still there to be read until something is
    // pushed.
    const int top = std::exchange(sp, -1);
    if (!is_numeric(item.desc))
        return fmt_letters(stack_text(top),
                           std::min<int>(item.desc != 0 ? item.desc : st_desc[top], widest_line));
    return fmt_numed_ex(stack[top].number, item.desc, item.edit_mask, item.type);
}

static int calc_col(const rpt_print_item& item) {
    const double column = item.column_value ? number_of(item.column_value)
                          : item.column > 0 ? item.column
                                            : rcol;
    // The limits are applied while the column is still a double, so that a huge result is cut to
    // 300 before it is converted.
    return column >= 1 ? double2long(std::min<double>(column, widest_line)) : 1;
}

static void put_attributes(std::size_t first, std::span<const column_letter> text, report_attr attributes) {
    if (!(attributes & attr_font)) attributes |= report.default_font;
    // Blanks at the end are not underlined: of "AB" and three blanks, two columns are. A text of
    // blanks finds nothing, and npos + 1 gives 0.
    const std::size_t underlined = std::u32string_view(text.data(), text.size()).find_last_not_of(U' ') + 1;
    for (std::size_t i = 0; i < text.size(); ++i)
        sf.line_attr[first + i] = i < underlined ? attributes : attributes & ~attr_underline;
}

static report_link* find_xml_field(const rpt_column* column) {
    if (!column || column->drill.empty()) return nullptr;
    report_link& link = drill_link(column->name, column->drill);
    // The link carries the other field's value in the current row, so it is read anew at each
    // print.
    if (const rpt_column* const other = link.other_name.empty() ? nullptr : find_column(link.other_name))
        link.value = drill_value(fld_addr(*other, 0), other->desc, other->type);
    return &link;
}

// A text can have more bytes than columns. Only one with a field's width has room of its own for those.
static int room_of(const rpt_print_item& item, std::string_view text) {
    const bool is_trimmed = item.desc == 0 && item.type == column_type::string;
    if (single_literal(item.value) != 0 || is_trimmed) return needed_columns(text);
    const int length = static_cast<int>(text.size());
    return !is_numeric(item.desc) && item.desc != 0 ? std::min<int>(item.desc, length) : length;
}

// What stands behind the last letter of a function's text stays.
static int covered_columns(const rpt_print_item& item, std::string_view text) {
    return item.desc == 0 && !text.ends_with(' ') ? needed_columns(text) : room_of(item, text);
}

static void put_text_line(int first, std::string_view text, const rpt_print_item& item) {
    const auto columns = put_value(sf, first, covered_columns(item, text), text, is_numeric(item.desc));
    if (columns.empty()) return;
    if (item.attributes != 0) put_attributes(first, columns, item.attributes);
    if (sf.is_xml()) mark_link(sf.line_link.subspan(first), columns, find_xml_field(item.only_column));
}

void print(const rpt_print_item& item) {
    const std::string text = formatted(item);
    const int column = calc_col(item);
    const auto first = static_cast<std::size_t>(column - 1);
    if (generator.is_html())
        put_html(first, static_cast<std::size_t>(covered_columns(item, text)), text, is_numeric(item.desc));
    else
        put_text_line(column - 1, text, item);
    sf.flags |= sf_line_pending;
    // One blank stays between items, as in place_item: column 10 with room for 5 gives 16. It must
    // be set before skip, which starts again at column 1.
    rcol = column + room_of(item, text) + 1;
    if (item.ends_line) skip(1);
}

}  // namespace rpt
