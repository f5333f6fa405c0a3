// What stands at the start of a text report and of an XML report. Old text reports have fewer lines there.
#include <algorithm>

#include "lib/ascii.h"
#include "lib/letters.h"
#include "lib/text.h"
#include "printmgr/reports/access.h"
#include "printmgr/reports/report_file.h"
#include "printmgr/texts.h"
#include "spool/xml/xml_text.h"

constexpr std::size_t longest_title = 99, longest_value = 49;
constexpr int largest_page = 32767, most_pages = 999'999'999;
// Somebody's data may be one line of any length, and the list reads the start of every file.
constexpr std::int64_t longest_head = 65536;

static int take_number(std::string_view& text, int most) {
    return std::min(leading_number(take_digits(text)), most);
}

static bool take(std::string_view& text, std::string_view start) {
    const bool found = text.starts_with(start);
    if (found) text.remove_prefix(start.size());
    return found;
}

static report_state state_of(char mark, bool in_xml) {
    switch (mark) {
        case 'Y':
        case 'y': return in_xml ? report_state::printed : report_state::unprinted;
        case 'P':
        case 'p': return report_state::printed;
        case 'B':
        case 'b': return report_state::batched;
        case 'S':
        case 's': return report_state::being_spooled;
        default: return report_state::unprinted;
    }
}

static std::string element_text(std::string_view rest) {
    return std::string(whole_characters(decode_references(rest.substr(0, rest.find('<'))), longest_value));
}

// Without its end. False at the end of the file, and at the form feed that begins the body.
bool report_file::read_head_line(std::string& line) {
    line.clear();
    if (peek() < 0 || peek() == '\f' || position() >= longest_head) return false;
    for (int byte; (byte = peek()) >= 0 && byte != '\f' && position() < longest_head;) {
        const std::size_t end = std::min(block.find_first_of("\n\f", at), block.size());
        line.append(block, at, end - at);
        at = end;
        if (at < block.size() && block[at] == '\n' && ++at) break;
    }
    while (line.ends_with('\r')) line.pop_back();
    return true;
}

void report_file::get_header() {
    facts.form = no_form_name();
    std::string line;
    if (!read_head_line(line)) return;
    if (!line.empty()) {
        status_offsets.push_back(0);
        facts.state = state_of(line[0], false);
        facts.full_title = whole_characters(std::string_view(line).substr(1), longest_title);
    }
    if (!read_head_line(line)) return;
    facts.has_head = true;
    std::string_view figures = line;
    facts.length = take_number(figures, largest_page);
    take(figures, ",");
    facts.width = take_number(figures, largest_page);
    if (read_head_line(line)) facts.pages = take_number(figures = line, most_pages);
    if (read_head_line(line) && !strip_trail(line).empty())
        facts.form = whole_characters(line, longest_value);
    access_offset = position();
    if (read_head_line(line)) facts.user_access = line.substr(0, longest_access_list);
    facts.has_form_feeds = peek() == '\f';
}

void report_file::get_xml_header() {
    constexpr int head_lines = 20;
    std::string line;
    for (int count = 0; count < head_lines; ++count) {
        const std::int64_t line_offset = position();
        if (!read_head_line(line)) return;
        for (std::size_t tag = line.find('<'); tag != std::string::npos; tag = line.find('<', tag + 1)) {
            std::string_view rest = std::string_view(line).substr(tag);
            if (take(rest, "<detail>") || take(rest, "<page_header>") || take(rest, "</report_info>")) return;
            if (take(rest, "<report_info>")) {
                facts.has_head = true;
            } else if (take(rest, "<title>")) {
                facts.full_title = element_text(rest);
            } else if (take(rest, "<form_type>")) {
                facts.form = element_text(rest);
            } else if (take(rest, "<length>")) {
                facts.length = take_number(rest, largest_page);
            } else if (take(rest, "<width>")) {
                facts.width = take_number(rest, largest_page);
            } else if (take(rest, "<page_count>")) {
                facts.pages = take_number(rest, most_pages);
            } else if (facts.has_head && take(rest, "<printed>") && !rest.empty() && rest[0] != '<') {
                facts.state = state_of(rest[0], true);
                status_offsets.push_back(line_offset + std::ssize(line) - std::ssize(rest));
            }
        }
    }
}
