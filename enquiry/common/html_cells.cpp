// The markup of table cells.
#include "enquiry/common/html_cells.h"

#include "lib/text.h"

// Puts table cells together as strings and sends a finished row to `html_table_row`. The cell
// functions nest the same pieces, a font tag from `page.table` inside an optional aligned
// paragraph, and escape the text as they go. Nothing reaches the page before `html_write_row`.
static std::string font_tag(const html_writer& page, const char* blanks = "") {
    const html_font& font = page.table;
    return text_format("<FONT FACE=\"%s\" COLOR=%7s SIZE=%1d%s>", font.face.c_str(), font.colour.c_str(),
                       font.size, blanks);
}

static std::string paragraph_tag(const char* align) {
    return text_format("<P ALIGN=%5s>", align);
}

static std::string in_bold(const html_writer& page, std::string_view text) {
    return font_tag(page) + "<B>" + html_escaped(text) + "</B></FONT>";
}

std::string html_heading_cell(const html_writer& page, std::string_view text) {
    return "<TD>" + in_bold(page, text) + "</TD>";
}

std::string html_report_cell(const html_writer& page, const char* align, std::string_view text) {
    return "<TD>" + paragraph_tag(align) + font_tag(page) + html_escaped(text) + "</FONT></P></TD>";
}

std::string html_list_cell(const html_writer& page, const char* align, std::string_view text) {
    return "<TD>" + paragraph_tag(align) + font_tag(page, "   ") + html_escaped(text) +
           "    </FONT></P></TD>";
}

std::string html_bold_cell(const html_writer& page, const char* align, std::string_view text) {
    return "<TD>" + paragraph_tag(align) + in_bold(page, text) + "</P></TD>";
}

std::string html_spanning_cell(const html_writer& page, int columns, const char* align,
                               std::string_view text) {
    return text_format("<TD COLSPAN=%d>", columns) + paragraph_tag(align) + in_bold(page, text) + "</P></TD>";
}

// The map runs by rising print position, so cells come out from left to right. A column without a
// cell gets `empty_cell`, or the cells after it would move one place to the left. Only the texts
// are cleared: the positions stay, and the next row has the same columns.
void html_write_row(html_writer& page, html_columns& row, std::string_view empty_cell) {
    std::string cells;
    for (auto& [position, cell] : row) {
        cells += cell.empty() ? empty_cell : cell;
        cell.clear();
    }
    html_table_row(page, cells);
}
