/*
 * Reads the head of an XML report line by line and keeps the figures and texts it knows by their
 * tags, cut to their limits. The caller passes lines until take_line gives false, at the end of
 * the head or after 20 lines.
 */
#include "spool/xml/report_head.h"

#include <algorithm>

#include "lib/character_columns.h"
#include "lib/text.h"
#include "spool/xml/xml_text.h"

constexpr int most_lines = 20;

static std::string element_text(std::string_view rest) {
    // Cut before decoding, so an escaped bracket doesn't end the text.
    return std::string(
        text_in_columns(decode_references(rest.substr(0, rest.find('<'))), report_limits::longest_value));
}

static int figure(std::string_view rest, int most) {
    return std::clamp(leading_number(rest), 0, most);
}

bool xml_report_head::take_line(std::string_view line, std::int64_t offset) {
    using namespace report_limits;
    for (std::size_t tag = line.find('<'); tag != line.npos; tag = line.find('<', tag + 1)) {
        // A tag left open reaches to the end of the line, with nothing behind it.
        const std::size_t end = std::min(line.find('>', tag), line.size() - 1) + 1;
        const std::string_view name = line.substr(tag, end - tag), rest = line.substr(end);
        if (name == "<detail>" || name == "<page_header>" || name == "</report_info>") return false;
        if (name == "<report_info>") is_report = true;
        if (name == "<title>") title = element_text(rest);
        if (name == "<form_type>") form_type = element_text(rest);
        if (name == "<length>") length = figure(rest, largest_page);
        if (name == "<width>") width = figure(rest, largest_page);
        if (name == "<page_count>") pages = figure(rest, most_pages);
        if (name == "<def_font_num>") font = figure(rest, largest_page) & attr_font;
        if (name == "<printed>" && is_report && !rest.empty() && rest[0] != '<') {
            printed = rest[0];
            // The place of the letter itself: behind a tag of 9 characters in a line that begins
            // at 100, it is 109.
            printed_at.push_back(offset + static_cast<std::int64_t>(end));
        }
    }
    return ++lines < most_lines;
}
