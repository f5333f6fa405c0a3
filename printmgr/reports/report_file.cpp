// Opening a report, reading it by lines and pages, and changing its marks.
#include "printmgr/reports/report_file.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "dbaccess/isam/control.h"
#include "lib/text.h"
#include "printmgr/reports/access.h"
#include "printmgr/texts.h"
#include "spool/line_code.h"

// A report without form feeds is cut into pages all the same, so that one of them fits into memory.
constexpr int longest_page = 9999;

bool is_xml_name(std::string_view name) {
    // The length is tested first because a shorter name would make the start of substr wrap round,
    // and substr would throw.
    return name.size() >= 4 && lower_case(name.substr(name.size() - 4)) == ".xml";
}

// A report that is printed while others read it has a gate beside it.
bool is_report_name(std::string_view name) {
    return (name.starts_with("#P") && !name.ends_with(gate_ending)) || is_xml_name(name);
}

std::string sibling_name(std::string name, std::string_view extension) {
    return change_ext(name, extension);
}

report_file::report_file(const std::string& name) : facts{name}, file(name, stored_file::for_changing) {
    facts.is_xml = is_xml_name(name);
    if (!file) return;
    facts.status = file.status().value_or(file_status{});
    facts.is_xml ? get_xml_header() : get_header();
    // The head of a text report is read up to its form feed, not past it, so page 1 starts here
    // with that byte. Lines can be taken at once, without goto_page.
    body_offset = position();
}

std::optional<report_file> stat_report(const std::string& name, int options) {
    report_file report(name);
    if (!report) {
        if (options & with_messages)
            mess(stored_file_exists(name) ? txt::no_privileges : txt::cannot_open_file, in_quotes(name));
        return std::nullopt;
    }
    if ((options & with_security) && !check_security(report.facts)) {
        if (options & with_messages) mess(txt::higher_level);
        return std::nullopt;
    }
    return report;
}

bool is_chosen_report(const report_facts& chosen, const file_status& found) {
    if (found.identity == chosen.status.identity) return true;
    mess(txt::exchanged_report, in_quotes(chosen.name));
    return false;
}

bool remove_report(const report_facts& report) {
    // The siblings go only after the report itself has gone, and whether they could be erased
    // doesn't count.
    if (!erase_stored_file(report.name)) return false;
    if (report.is_xml)
        for (const char* extension : {".xsl", ".acl"})
            erase_stored_file(sibling_name(report.name, extension));
    return true;
}

// --- Reading ---

int report_file::peek() {
    if (at == block.size()) {
        // This is reckoned from the old at, so it must come before at is cleared: a block from
        // offset 100 with 50 bytes used up is followed by one from 150. After a read error nothing
        // more is read, and callers see the end.
        block_offset = position();
        at = 0;
        block.clear();
        if (read_error == 0 && !file.read(block)) read_error = errno ? errno : EIO;
    }
    return at < block.size() ? static_cast<unsigned char>(block[at]) : -1;
}

void report_file::move_to(std::int64_t offset) {
    block.clear();
    block_offset = offset;
    at = 0;
    // No later move clears read_error, so after a failure there are no more lines from any page.
    if (!file.seek(offset)) read_error = errno ? errno : EIO;
}

std::optional<std::string> report_file::contents() {
    std::string whole;
    for (move_to(0); peek() >= 0; at = block.size()) whole.append(block, at);
    errno = read_error;
    return read_error == 0 ? std::optional(std::move(whole)) : std::nullopt;
}

// Only the decoder knows whether a byte ends the line or belongs to the code before it.
void report_file::read_coded_line(report_line& line) {
    line_decoder decoder;
    for (int byte; (byte = peek()) >= 0;) {
        std::optional<line_item> item = decoder.take(static_cast<std::uint8_t>(byte));
        // A level code takes the next byte as its digit. When the line or page ends there instead,
        // the code is dropped, and the byte, not yet consumed, is taken again as what it is.
        if (item && item->kind == line_item::level && (byte == '\f' || byte == '\n')) {
            line.coded.pop_back();  // a level that is none
            continue;
        }
        // The form feed stays unread and becomes the first byte of the next line.
        if (item && item->kind == line_item::page_end && !line.coded.empty()) return;
        ++at;
        if (item || byte != '\r') line.coded += static_cast<char>(byte);
        if (item && item->kind == line_item::level && byte > '0' && byte <= '9') level = byte - '0';
        if (item && item->kind == line_item::line_end) return;
    }
}

bool report_file::get_next_line(report_line& line) {
    // Noted before the line is read, since a code in it may change the level with which its page
    // begins. Levels carry over from page to page until another code comes.
    const page_start start{position(), level};
    line.coded.clear();
    read_coded_line(line);
    if (line.coded.empty()) return false;
    line.level = level;
    line.starts_page = lines_on_page == 0 || line.coded[0] == '\f' ||
                       (!facts.has_form_feeds && lines_on_page == longest_page);
    if (line.starts_page) {
        // While known pages are read again, page is behind the number seen, so no start is noted
        // twice.
        if (page++ == pages_seen()) page_starts.push_back(start);
        lines_on_page = 0;
    }
    ++lines_on_page;
    return true;
}

bool report_file::goto_page(int wanted) {
    const auto stand_before = [this](int known) {
        const page_start start = known > 0 ? page_starts[known - 1] : page_start{body_offset, 1};
        move_to(start.offset);
        level = start.level;
        // One less, because the first line that is read counts it up: before page 3 it is 2.
        page = std::max(known - 1, 0);
        lines_on_page = 0;
    };
    wanted = std::max(wanted, 1);
    if (wanted > pages_seen()) {
        // The search goes on from the last known page. It ends after the first line of the wanted
        // page, so the place before that line must be taken up again below.
        stand_before(pages_seen());
        for (report_line line; wanted > pages_seen();)
            if (!get_next_line(line)) return false;
    }
    stand_before(wanted);
    return true;
}

// --- Changing ---

bool report_file::write(std::int64_t offset, const std::string& bytes) {
    if (!file.write_at(offset, bytes)) {
        mess(txt::cannot_write_report, in_quotes(facts.name));
        return false;
    }
    facts.status = file.status().value_or(facts.status);
    return true;
}

bool report_file::change_mode(bool printed) {
    if (status_offsets.empty()) {
        mess(txt::header_ends_early, in_quotes(facts.name));
        return false;
    }
    const char* const mark = facts.is_xml ? (printed ? "Y" : "N") : (printed ? "P" : " ");
    // The mark may stand in several places. It is one byte everywhere, so nothing behind it moves,
    // and the state changes only when all have been written.
    for (const std::int64_t offset : status_offsets)
        if (!write(offset, mark)) return false;
    facts.state = printed ? report_state::printed : report_state::unprinted;
    return true;
}

bool report_file::write_access_line(const std::string& list) {
    // The names must fit into the room that the line has: over "ann ", "bob" is written with a
    // blank behind it, and "peter" is refused. Even an empty list needs a line of at least one
    // byte.
    if (facts.user_access.size() < std::max<std::size_t>(list.size(), 1)) {
        mess(txt::header_ends_early, in_quotes(facts.name));
        return false;
    }
    std::string line = list;
    line.resize(facts.user_access.size(), ' ');
    if (!write(access_offset, line)) return false;
    facts.user_access = line;
    return true;
}
