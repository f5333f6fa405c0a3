// The cells of a web page's table, and the row that collects them by the print column they stand for.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "enquiry/common/html_writer.h"

// Each gives the markup around an escaped text. `align` is written as given, in at least five places.
std::string html_heading_cell(const html_writer& page, std::string_view text);
std::string html_report_cell(const html_writer& page, const char* align, std::string_view text);
std::string html_list_cell(const html_writer& page, const char* align, std::string_view text);
std::string html_bold_cell(const html_writer& page, const char* align, std::string_view text);
std::string html_spanning_cell(const html_writer& page, int columns, const char* align,
                               std::string_view text);

// The table's columns by their print position, each with its cell in the current row, or nothing yet.
using html_columns = std::map<int, std::string>;

// Writes the row, with `empty_cell` in the columns that got none, and starts the next one.
void html_write_row(html_writer& page, html_columns& row, std::string_view empty_cell);
