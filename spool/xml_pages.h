// Where the pages of an XML report lie in its file, for those who print or show some of them:
//
//   ... <report> <report_info> ... </report_info> page 1 <page/> page 2 <soft_page/> page 3 </report>
//
// The document is not parsed. A '<' in a value is escaped, so every one begins a tag.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

struct file_range {
    std::int64_t begin = 0, end = 0;
    std::int64_t length() const { return end - begin; }
};

struct xml_pages {
    std::int64_t file_length = 0;
    std::optional<std::int64_t> report_begin;  // behind <report>
    std::optional<std::int64_t> info_end;      // behind </report_info>
    std::optional<std::int64_t> report_end;    // before </report>; none while the report is being written
    std::vector<file_range> breaks;            // the tags between the pages

    int count() const { return static_cast<int>(breaks.size()) + 1; }
    // Pages from 1 to `count`, without the tags before the first and behind the last.
    file_range range(int first, int last) const;
};

enum class xml_tags { anywhere, at_line_starts };
// None when the file can't be read. Its position stays.
std::optional<xml_pages> scan_xml_pages(int file, xml_tags counted = xml_tags::anywhere);
