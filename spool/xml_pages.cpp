/*
 * Finds the pages of a report in one pass over the file's bytes. scan_xml_pages gathers what
 * follows a '<' and hands a finished tag with its place to note_tag, which keeps the offsets in
 * xml_pages; range then works from those offsets alone.
 */
#include "spool/xml_pages.h"

#include <sys/stat.h>

#include "lib/descriptor.h"
#include "lib/text.h"

file_range xml_pages::range(int first, int last) const {
    // breaks[0] lies between pages 1 and 2, so page 2 runs from breaks[0].end to breaks[1].begin,
    // or to the report's end if it is the last.
    return {first > 1 ? breaks[first - 2].end : info_end.value_or(report_begin.value_or(0)),
            last < count() ? breaks[last - 1].begin : report_end.value_or(file_length)};
}

// A report may have sections named "report" too: its own tags are the first and the last. What stands before
// it is none of its pages.
static void note_tag(xml_pages& pages, std::string& tag, file_range place) {
    if (tag == "<page/>" || tag == "<soft_page/>") {
        pages.breaks.push_back(place);
        // An end tag with a page break behind it was not the last one.
        pages.report_end.reset();
    } else if (tag == "</report>") {
        pages.report_end = place.begin;
    } else if (tag == "</report_info>") {
        if (!pages.info_end) pages.info_end = place.end;
    } else if (!pages.report_begin) {
        map2lower(tag);
        if (tag != "<report>") return;
        pages.report_begin = place.end;
        pages.info_end.reset();
        pages.report_end.reset();
        pages.breaks.clear();
    }
}

std::optional<xml_pages> scan_xml_pages(int file, xml_tags counted) {
    // The longest tag has 14 characters and sizeof counts the final zero too, so an unfinished tag
    // is given up at 15.
    constexpr std::size_t longest_tag = sizeof "</report_info>";
    struct stat status {};
    if (fstat(file, &status) != 0) return std::nullopt;
    xml_pages pages;
    std::string tag;  // read so far
    char previous = '\n';
    // The tag and the previous byte outlive a block, so a tag split between two blocks is still
    // found.
    const auto scan = [&](std::string_view block) {
        for (const char byte : block) {
            const std::int64_t end = ++pages.file_length;
            if (byte == '<') {
                tag = counted == xml_tags::anywhere || previous == '\n' ? "<" : "";
            } else if (!tag.empty()) {
                tag += byte;
                if (byte == '>') note_tag(pages, tag, {end - std::ssize(tag), end});
                if (byte == '>' || tag.size() == longest_tag) tag.clear();
            }
            previous = byte;
        }
        return true;
    };
    if (!read_blocks(file, 0, status.st_size, scan)) return std::nullopt;
    return pages;
}
