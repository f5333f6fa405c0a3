// Writes a list or report as a web page, in the colours and fonts of a format file. Texts are escaped here,
// so callers hand them over as they are. After a failed write nothing more is written, and `write_error` says
// why.
#pragma once

#include <string>
#include <string_view>

#include "lib/new_file.h"

struct html_font {
    std::string colour = "#000000";
    std::string face = "Verdana,Helvetica,Arial";
    int size = 0;
};

struct html_writer {
    std::string path;

    std::string page_colour = "#FFFFFF", table_colour = "#00FFFF";
    html_font heading{.size = 2}, table, footer;
    int table_border = 0;  // a format file may name it; tables always get border 1

    bool font_open = false, preformatted_open = false, table_open = false;

    named_output file;
    std::string held;     // not yet written
    int write_error = 0;  // the `errno` of the first write that failed
};

// Reads lines of KEY=VALUE. A missing file leaves the defaults; an unknown key ends the program with a
// message.
void html_format(html_writer& page, const std::string& path);

// Begins the file and writes its head: 0, or -1 with `errno` set. An earlier page stays until `html_end`.
int html(html_writer& page, std::string_view title);
// Closes an open table or preformatted block, the page and the file: 0, or -1 with `errno` set.
int html_end(html_writer& page);

void html_markup(html_writer& page, std::string_view markup);  // as it stands
void html_text(html_writer& page, std::string_view text);      // a line, without its trailing blanks
void html_newline(html_writer& page);
void html_setfont(html_writer& page, const html_font& font);
void html_fin_font(html_writer& page);
void html_set_fixwidth(html_writer& page);  // for lines, whose columns need letters of one width

// A line as a centred heading in the heading font.
void html_title_line(html_writer& page, std::string_view text);
// A row of the table, which is begun when none is open. The cells are markup; see html_cells.h.
void html_table_row(html_writer& page, std::string_view cells);
void html_end_table(html_writer& page);  // if one is open
