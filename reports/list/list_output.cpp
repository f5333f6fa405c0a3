// Lines, page headings and drill-down links of a list.
#include "reports/list/list_output.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "enquiry/common/generator.h"
#include "enquiry/common/html_cells.h"
#include "lib/number_columns.h"
#include "lib/text.h"
#include "reports/list/list_section.h"
#include "reports/list/list_texts.h"

// Builds the list's output line by line and puts page headings before lines where they are due.
// The put calls fill `line` with letters or, for a web table, `cells` keyed by column position;
// `outline` then turns the page if needed, writes what was collected and blanks the text line.
// Values, links and headings are read from `shown_record`, so the caller sets it first.
// `start_output` must run before all this and after the layout, because it sizes the line and goes
// by the columns' positions.
const std::uint8_t* shown_record;

// The line being built: text, with its links when the report is XML; or the cells of a table.
static std::u32string line;
// Either empty, when no links are wanted, or as long as `line`, with one entry for each letter.
static std::vector<report_link*> line_links;
static html_columns cells;

static int page_count;
static bool is_page_due, is_page_bare;  // bare: nothing stands below the heading

static bool in_table() {
    return generator.form == output_form::html_table;
}

// The position must not be negative. One behind the end writes nothing, and a text of 10 at
// position 75 of an 80 wide line has 5 places left.
void overwrite(std::u32string& text_line, int position, std::string_view text, std::size_t most_columns) {
    if (position >= std::ssize(text_line)) return;
    const auto rest = std::span(text_line).subspan(position);
    put_letters(rest.first(std::min(rest.size(), most_columns)), text);
}

void start_output() {
    open_output(!section.no_headings);
    line.assign(generator.is_html() ? longest_line : columns_in_sight(sf), U' ');
    for (const list_column* column : section.order) {
        // The subscript alone makes the entry, so that a column left out of a row still has its
        // cell.
        if (in_table()) cells[column->position];
        if (!generator.is_html() && sf.is_xml() && !column->drill.empty()) line_links.resize(line.size());
    }
    // The first line thus brings a heading with it, and `newpage` takes it as asked for, which a
    // web page needs to get one.
    is_page_due = true;
}

// --- values ---

// At the end of a line that is too narrow, the first digits alone would be another number.
static std::string cut_number(int width) {
    return std::string(static_cast<std::size_t>(width), '?');
}

std::string number_text(const list_column& column, double number) {
    std::string text = column.shown.whole_text(number);
    // At position 75 a column of width 8 would end at 83, past a line of 80, so it is filled with
    // question marks. Tables have no such edge.
    const bool is_cut = !in_table() && column.position + column.width > std::ssize(line);
    if (is_cut) return cut_number(column.width);
    // With width 8 and room 3, a number of up to 11 characters is shown whole. A longer one falls
    // back on the column's own form.
    return in_table() || std::ssize(text) <= column.width + column.room ? text : column.shown.text(number);
}

static int start_of(const list_column& column, std::string_view text) {
    if (!column.numeric()) return column.position;
    // A number of 10 characters in a width of 8 starts 2 places further left, which keeps its last
    // digit in line with the others. Text does not move.
    return column.position - std::max<int>(std::ssize(text) - column.width, 0);
}

static void link_value(const list_column& column, std::string_view text) {
    // Kept as a reference, because its address is what marks the letters of the line.
    report_link& link = drill_link(column.name, column.drill);
    // The link may carry the value of another column of the same record, in place of the one
    // shown.
    if (const list_column* other = link.other_name.empty() ? nullptr : find_column(link.other_name))
        link.value = drill_value(shown_record + other->offset, other->desc, other->shown.type);
    const int start = start_of(column, text);
    if (start >= std::ssize(line_links)) return;
    const auto columns = std::span(line).subspan(start);
    mark_link(std::span(line_links).subspan(start), columns.first(std::min(columns.size(), text.size())),
              &link);
}

void putval(const list_column& column) {
    const std::string text = column.numeric() ? number_text(column, column.number_in(shown_record))
                                              : column.shown.text(column.text_in(shown_record));
    if (in_table()) {
        cells[column.position] = html_list_cell(htm, column.numeric() ? "RIGHT" : " LEFT", text);
        return;
    }
    overwrite(line, start_of(column, text), text);
    if (!line_links.empty() && !column.drill.empty()) link_value(column, text);
}

static void put_bold(const list_column& column, std::string_view text, const char* align) {
    if (in_table())
        cells[column.position] = html_bold_cell(htm, align, text);
    else
        overwrite(line, start_of(column, text), text);
}

void put_group_sum(const list_column& column, double sum) {
    put_bold(column, number_text(column, sum), " LEFT");
}

void put_sum(const list_column& column, std::string_view text) {
    put_bold(column, text, "RIGHT");
}

void put_bar_behind(const list_column& column) {
    // This is the blank that the layout leaves behind each column.
    overwrite(line, column.position + column.width, "|");
}

// --- pages ---

static void fill_in(heading_line& heading, const title_value& item) {
    const std::string text = shown_text(item.value, item.shown, shown_record);
    const int width = item.shown.width(),
              end = section.has_labels ? section.label_width : static_cast<int>(line.size());
    // A text can have more bytes than columns; what stands behind it stays.
    if (!is_numeric(item.shown.desc))
        overwrite(heading.text, item.position, text, static_cast<std::size_t>(width));
    else
        overwrite(heading.text, item.position, item.position + width > end ? cut_number(width) : text);
}

void fill_in_heading() {
    // The values go over those of the former call, so the heading shows the latest record it was
    // filled from.
    for (heading_line& heading : section.heading)
        for (const title_value& item : heading.values) fill_in(heading, item);
}

static void spool_line(const std::u32string& text) {
    text.copy(sf.line.data(), sf.width);
    put_sf(sf);
    skip_sf(sf, 1);
}

static void number_page() {
    std::string text = text_of(list_text::page);
    const std::string number = std::to_string(page_count) + ' ';
    // The number takes the place of the text's last characters, so the length stays. On page 12,
    // "12 " replaces the last 3 of a text of 10, which then starts at 70 in a line of 80.
    text.replace(text.size() - std::min(number.size(), text.size()), text.npos, number);
    // Cut at the front, so that the number survives in a narrow line.
    if (std::ssize(text) > sf.width) text.erase(0, text.size() - sf.width);
    overwrite(section.heading[0].text, sf.width - static_cast<int>(text.size()), text);
}

static void spool_heading() {
    // A page on which nothing stands yet is used as it is; another feed would leave it empty.
    if (!(sf.flags & sf_page_fresh)) page_sf(sf);
    sf.flags |= sf_in_header;
    number_page();
    // Comes after the page number, so a title value in the same place wins.
    fill_in_heading();
    for (int i = 0; i < section.heading_line_count; ++i) spool_line(section.heading[i].text);
    skip_sf(sf, 1);
    sf.flags &= ~sf_in_header;
}

static void html_line(const std::u32string& text) {
    if (!htm.preformatted_open) html_set_fixwidth(htm);
    if (!htm.font_open) html_setfont(htm, htm.heading);
    html_text(htm, text_in(text));
}

static void html_text_heading() {
    for (int i = 0; i < section.heading_line_count; ++i) {
        html_line(section.heading[i].text);
        html_newline(htm);
    }
}

static void html_table_heading() {
    // The title lines stand between two tables, so the one above is closed first.
    html_end_table(htm);
    for (int i = 0; i < section.title_line_count; ++i) html_title_line(htm, text_in(section.heading[i].text));
    for (int i = 0; i < section.heading_line_count - section.title_line_count; ++i) {
        std::string row;
        // Each column gives a cell in each row, an empty one where its title has fewer lines.
        // Otherwise later titles would slide to the left.
        for (const list_column* column : section.order)
            row += html_heading_cell(htm, i < std::ssize(column->titles) ? column->titles[i] : "");
        html_table_row(htm, row);
    }
}

static std::u32string title() {
    std::u32string text;
    for (int i = 0; i < section.title_line_count; ++i) text += section.heading[i].text;
    return text;
}

// A web page is one page, however long. Only another title makes a heading in the middle of it.
static void html_heading() {
    // Has to be taken before `fill_in_heading` changes the same lines.
    const std::u32string title_above = title();
    fill_in_heading();
    // `newpage` has counted already, so 1 is the first heading, which is written without
    // comparing.
    if (page_count > 1 && title() == title_above) return;
    if (page_count > 1 && !in_table()) html_newline(htm);
    in_table() ? html_table_heading() : html_text_heading();
}

static void newpage() {
    // Read and cleared in one step. A web page ignores a page that is merely full, so the reason
    // must be known below.
    const bool is_asked_for = std::exchange(is_page_due, false);
    is_page_bare = true;
    ++page_count;
    if (!generator.is_html())
        spool_heading();
    else if (is_asked_for)
        html_heading();
}

void ask_new_page() {
    // Right after a heading a further request is dropped, so several at the same break make one
    // page and no empty ones.
    if (!is_page_bare) is_page_due = true;
}

void turn_full_page() {
    if (!section.no_headings && (is_page_due || sf.line_no >= sf.depth)) newpage();
}

// --- lines ---

static void start_line(line_place place) {
    // A line for this page may run past the depth to stay with those above it. That does not hold
    // before the first page has its heading, nor on a screen.
    if (place == line_place::anywhere || page_count == 0 || generator.on_screen()) turn_full_page();
    is_page_bare = false;
}

void outline(line_place place) {
    start_line(place);
    if (in_table()) return html_write_row(htm, cells, html_bold_cell(htm, "RIGHT", " "));
    if (generator.is_html()) {
        html_line(line);
    } else {
        // The links must be in place before the line is spooled, and are cleared afterwards so
        // that the next line does not inherit them.
        std::ranges::copy(line_links, sf.line_link.begin());
        std::ranges::fill(line_links, nullptr);
        spool_line(line);
    }
    std::ranges::fill(line, U' ');
}

static void out_cells(std::string_view row) {
    start_line(line_place::anywhere);
    html_table_row(htm, row);
}

void out_label_line(const std::u32string& text) {
    if (in_table()) {
        const auto width = static_cast<std::size_t>(section.label_width);
        std::string labels;
        // With labels 30 wide, a row of 120 letters is cut at 0, 30, 60 and 90, one cell for each
        // label.
        for (std::size_t at = 0; at < text.size(); at += width)
            labels += html_list_cell(htm, " LEFT", text_in(text.substr(at, width)));
        return out_cells(labels);
    }
    text.copy(line.data(), line.size());
    outline();
}

void out_summary_line(const std::string& title, const std::string& number, const char* align) {
    const int columns = static_cast<int>(list_columns.size());
    if (in_table()) return out_cells(html_spanning_cell(htm, columns, align, title + number));
    // In a narrow line the title gives way.
    const auto place =
        std::clamp<std::ptrdiff_t>(std::ssize(line) - std::ssize(number), 0, needed_columns(title));
    overwrite(line, 0, title);
    put_number(std::span(line).subspan(place), number);
    outline();
}
