// SKIP, NEED, PAGE and REPORT SECTION, with the page headers and footers that they bring about.
#include <algorithm>
#include <deque>

#include "dbaccess/places.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/program/procedures.h"
#include "runtime/reports/active_report.h"
#include "spool/xml/sections.h"

// --- headers and footers ---

static void end_pending_line(const active_report& report) {
    if (!report.has(sf_line_pending)) return;
    put_sf(*report);
    skip_sf(*report, 1);
    check_written(report);
    report->next_column = 1;
}

// A full page comes between two items of a line, or between a record and its UPDATE, and nobody knows when.
// So the fields of records hold afterwards what they held before the procedure read others, and objects go on
// from where they were.
static void do_unforeseen(op_link procedure) {
    std::deque<side_trip> trips;
    for (object_info& object : oi_tab) trips.emplace_back(object, true);
    row_keeper keeper;
    keeper.start(fields_of_records());
    do_procedure(procedure);
    keeper.put_back();
    for (side_trip& trip : trips) trip.go_back();
}

// In a report with sections it prints into one of its own, which is named like its style class.
static void run_page_procedure(const active_report& report, op_link procedure, std::string_view section,
                               bool is_foreseen) {
    const std::string outer = report->section_path;
    if (report.has(sf_full_xml)) xml_set_section(*report, section, {.class_name = section});
    report->next_column = 1;
    if (is_foreseen)
        do_procedure(procedure);
    else
        do_unforeseen(procedure);
    select_report(report.record);  // it may have printed on another
    if (report.has(sf_full_xml) && report->is_open()) xml_set_section(*report, outer);
}

static void page_footer(const active_report& report, bool no_footer, bool automatic) {
    end_pending_line(report);
    const op_link procedure = table_get(report.record, report_rec::footer);
    if (!no_footer && procedure != 0 && !report.has(sf_page_fresh)) {
        report->flags |= sf_no_page_check;
        run_page_procedure(report, procedure, "page_footer", !automatic);
    }
    report->flags &= ~sf_no_page_check;
    report->next_column = 1;
}

static void page_header(const active_report& report, bool no_header, bool automatic) {
    end_pending_line(report);
    page_sf(*report, automatic);
    check_written(report);
    const op_link procedure = table_get(report.record, report_rec::header);
    if (!no_header && procedure != 0) {
        report->flags |= sf_no_page_check | sf_in_header;
        run_page_procedure(report, procedure, "page_header", !automatic);
        if (report->sections) xml_output_sect(*report, report->section_path);
    }
    report->flags &= ~(sf_no_page_check | sf_in_header | sf_page_fresh);
    report->next_column = 1;
}

// The lines of a block that is shown closed take no room on the page.
static bool in_closed_block(spool_ctx& report) {
    const std::uint32_t kept = report.flags & sf_keep_sections;
    report.flags |= sf_keep_sections;
    const int lines = xml_set_section(report, report.section_path);
    report.flags = (report.flags & ~sf_keep_sections) | kept;
    return lines < 0;
}

void page(op_link record, bool no_header, bool no_footer, bool automatic) {
    const active_report report = select_report(record);
    if (report.has(sf_full_xml) && in_closed_block(*report) && automatic) return;
    page_footer(report, no_footer, automatic);
    page_header(report, no_header, automatic);
}

// --- lines ---

void need(op_link record, std::uint32_t count) {
    const active_report report = select_report(record);
    const int lines = get_nexpr(count, report_rec::most_lines);
    if (report->line_no + lines - 1 > report->depth && !report.has(sf_no_page_check))
        page(report.record, false, false, true);
}

// What doesn't fit on the page is dropped, but for one line: the next PRINT starts a new one.
static void skip_lines(const active_report& report, int lines) {
    const xml_section* const section =
        report.has(sf_full_xml) && report->sections ? report->sections->current : nullptr;
    const bool ends_page =
        !report.has(sf_no_page_check) && report->depth > 0 && !(section && section->takes_no_lines());
    const bool ends_line = section && section->line_state != xml_section::line_empty;
    if (report.has(sf_line_pending))
        put_sf(*report);
    else if (ends_page && !ends_line && !report.has(sf_full_page) &&
             report->line_no > report->depth + !section)
        return;
    for (; lines > 0; --lines) {
        if (report.has(sf_full_page))
            ++report->line_no;
        else
            skip_sf(*report, 1);
        if (ends_page && report->line_no > report->depth) break;
    }
}

static void skip_to(const active_report& report, int line) {
    if (!report.has(sf_no_page_check)) {
        const bool beyond_page = report->depth > 0 && line > report->depth;
        if (beyond_page || line < report->line_no) {
            page_footer(report, false, true);
            end_pending_line(report);  // of the footer
        }
        if (beyond_page) return;
    }
    if (report.has(sf_line_pending)) {
        if (line <= report->line_no) return;  // it goes on
        put_sf(*report);
    }
    if (report.has(sf_full_page))
        report->line_no = line;
    else if (report.has(sf_full_xml))
        skip_sf_xml(*report, line, true);
    else if (line > report->line_no)
        skip_sf(*report, line - report->line_no);
}

void skip(op_link record, std::uint32_t count, bool to_line) {
    const active_report report = select_report(record);
    const int lines = count ? get_nexpr(count, report_rec::most_lines) : 1;
    if (to_line)
        skip_to(report, lines);
    else
        skip_lines(report, lines);
    check_written(report);
    if (!report.has(sf_line_pending)) report->next_column = 1;
}

// --- sections ---

static std::string full_section_path(const spool_ctx& report, std::string_view given) {
    constexpr std::size_t longest = 198;
    const bool from_top = given.starts_with('/') || given.starts_with('\\');
    std::string path = (from_top ? "" : report.section_path + '/') + std::string(given);
    strip_dots(path);
    map2lower(path);
    while (path.ends_with('/')) path.pop_back();
    if (given.size() > longest || path.size() > longest) miscerror("Report section path too long");
    return path;
}

void enter_print_section(spool_ctx& report, op_link name) {
    const std::string given(chain_text(name));
    if (given.find_first_of("/\\.") != given.npos)
        miscerror("Only sub-sections allowed in PRINT (%s)", given.c_str());
    report.flags |= sf_keep_sections;
    xml_set_section(report, full_section_path(report, given));
}

void report_section(op_link record, op_link section) {
    using rec = report_section_rec;
    static_assert(rec::hidden == section_closed && rec::can_hide == section_open);
    const active_report report = select_report(record);
    if (!report.has(sf_full_xml)) return;
    if (section == 0) {
        if (std::ranges::count(report->section_path, '/') > 1)
            xml_set_section(*report, full_section_path(*report, ".."));
        return check_written(report);
    }
    const auto number = [&](be24_at place) {
        return static_cast<std::uint32_t>(get_nexpr(table_get(section, place), 0));
    };
    const std::string path(chain_text(table_get(section, rec::name)));
    const int flags = table_get(section, rec::flags);
    const op_link style_class = flags & rec::has_style_class ? table_get(section, rec::style_class) : 0;
    const std::string class_name(style_class ? chain_text(style_class) : "");
    xml_begin_section(*report, full_section_path(*report, path),
                      {flags, {number(rec::foreground), number(rec::background)}, class_name});
    check_written(report);
}
