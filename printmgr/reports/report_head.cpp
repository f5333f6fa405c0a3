// What stands at the start of a text report and of an XML report. Old text reports have fewer lines there.
#include <algorithm>

#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "lib/text.h"
#include "printmgr/reports/access.h"
#include "printmgr/reports/report_file.h"
#include "printmgr/texts.h"
#include "spool/xml/report_head.h"

using namespace report_limits;

constexpr std::size_t longest_title = 99;
constexpr std::int64_t longest_head = xml_report_head::longest;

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
        // Y is a mark in XML only: a text report that starts with "YStock" counts as unprinted.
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

// Without its end. False at the end of the file, and at the form feed that begins the body.
bool report_file::read_head_line(std::string& line) {
    line.clear();
    if (peek() < 0 || peek() == '\f' || position() >= longest_head) return false;
    for (int byte; (byte = peek()) >= 0 && byte != '\f' && position() < longest_head;) {
        // A line may reach over several blocks, so the part in each is appended until its end is
        // found. A line feed is consumed, a form feed is left for the body.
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
        // The mark is the first byte of the file. An empty first line has no room for it, and
        // change_mode then refuses.
        status_offsets.push_back(0);
        facts.state = state_of(line[0], false);
        facts.full_title = text_in_columns(std::string_view(line).substr(1), longest_title);
    }
    if (!read_head_line(line)) return;
    std::string_view figures = line;
    // "66,132" gives 66 and 132 and leaves nothing over, so it passes for a head; "1,2,3" leaves
    // ",3" and doesn't. Without a comma the width is 0.
    facts.length = take_number(figures, largest_page);
    take(figures, ",");
    facts.width = take_number(figures, largest_page);
    // Else it is some other file, perhaps a private one, to which a colleague has given this name.
    facts.has_head = !line.empty() && trimmed(figures).empty();
    // The view must be set anew, because the read has overwritten the line that it showed.
    if (read_head_line(line)) facts.pages = take_number(figures = line, most_pages);
    if (read_head_line(line) && !strip_trail(line).empty()) facts.form = text_in_columns(line, longest_value);
    // Taken before the line is read, since write_access_line writes over the names from here.
    access_offset = position();
    if (read_head_line(line)) facts.user_access = line.substr(0, longest_access_list);
    // This holds for short heads too: once a form feed comes next, read_head_line returns false
    // each time and leaves it there.
    facts.has_form_feeds = peek() == '\f';
}

void report_file::get_xml_header() {
    xml_report_head head;
    std::string line;
    std::int64_t start;
    do {
        // The offset must be kept before the read moves past the line. The head gets it with the
        // text, and the places of the mark come back in printed_at.
        start = position();
    } while (read_head_line(line) && head.take_line(line, start));
    facts.has_head = head.is_report;
    facts.full_title = head.title;
    facts.form = head.form_type;
    facts.length = head.length;
    facts.width = head.width;
    facts.pages = head.pages;
    facts.state = state_of(head.printed, true);
    status_offsets = head.printed_at;
}
