// Functions that tell where a report stands. Without a report they mean the current one.
#include "runtime/functions/built_in.h"

// Without an argument the entry holds nothing to read, so the count decides, and 0 asks for the
// current report.
static report_argument report_at(int entry, int count) {
    return fn_hooks.report(count ? static_cast<std::uint32_t>(whole_number(entry)) : 0);
}

static void line_no(int at, int count) {
    give_number(at, report_at(at, count).line);
}
static void page_no(int at, int count) {
    give_number(at, report_at(at, count).page);
}
static void report_is_xml(int at, int count) {
    // The report is looked up only if reports are written as XML at all.
    give_number(at, fn_hooks.xml_reports() && !report_at(at, count).plain_text);
}
static void drill_down_level(int at, int) {
    give_number(at, 0);
}
static void spool_file_name(int at, int count) {
    const report_argument report = report_at(at, count);
    // Output that goes directly to a printer has no spool file, so the printer is named instead.
    if (report.direct) return give_text(at, report.printer);
    // Cuts off the directories. If there is no separator, the position npos + 1 wraps to 0 and the
    // whole name remains.
    give_text(at, report.spool_file.substr(report.spool_file.find_last_of("/\\") + 1));
}

constexpr built_in list[] = {
    {fn_line_no, line_no},
    {fn_page_no, page_no},
    {fn_report_is_xml, report_is_xml},
    {fn_drill_down_level, drill_down_level},
    {fn_spool_file_name, spool_file_name},
};

constinit const std::span<const built_in> report_functions = list;
