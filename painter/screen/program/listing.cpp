/*
 * Prints a unit's text into a spool file, line by line, with tabs spread out and wide lines
 * broken, and then tells the user how it went.
 */
#include "painter/screen/program/listing.h"

#include <algorithm>
#include <string>

#include "lib/character_columns.h"
#include "lib/file_rights.h"
#include "lib/text.h"
#include "painter/common/text/line_store.h"
#include "painter/screen/model/messages.h"
#include "spool/spool.h"

namespace painter::screen {

static void print_line(spool_ctx& report, std::string_view text) {
    // The page is changed before a line is printed and not after, so a text that just fills a page
    // starts no empty one.
    if (report.line_no >= report.depth) page_sf(report);
    put_letters(report.line.first(report.width), text);
    put_sf(report);
    skip_sf(report, 1);
}

// A line that is wider than the page takes several of the listing.
static void outline(spool_ctx& report, std::string_view text) {
    constexpr std::size_t tab_width = 8;
    std::string shown;
    for (const char character : text)
        shown += character == '\t' ? std::string(tab_width, ' ') : std::string(1, character);
    std::string_view rest = shown;
    // The body runs at least once, so an empty line still takes a line of the listing.
    do {
        const std::string_view piece = text_in_columns(rest, report.width);
        print_line(report, piece);
        rest.remove_prefix(piece.size());
    } while (!rest.empty());
}

static bool write_listing(spool_ctx& report, const painter::line_store& lines) {
    if (spool(report, text_of(screen_text::listing_title)) < 0) return false;
    // Blanks at the end are cut first, or they could spill into a further line.
    for (int index = 0; index < lines.size(); ++index) outline(report, strip_trail(lines.line(index)));
    return fin_sf(report) == 0;
}

void spool_listing(std::string_view text, const std::string& source) {
    // Must stand before the spool file is created, since the mask works on files made while it is
    // in force.
    const narrower_mask mask(mode_of_copy(source, report_directory()));
    spool_ctx report;
    if (write_listing(report, painter::line_store(text)))
        acknowledge(text_format("%s '%s' %s", text_of(screen_text::spool_file), report.path.c_str(),
                                text_of(screen_text::created)));
    else
        acknowledge(
            text_format("%s '%s'", text_of(screen_text::cant_create_spool_file), report.path.c_str()));
}

}  // namespace painter::screen
