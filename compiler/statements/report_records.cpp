/*
 * Keeps the program's reports in one list, newest first, whose head is in the operation header. A
 * name used before its definition is entered with the `undefined` flag, which lasts until the
 * definition replaces the record's flags. At the end `undef_reps` walks the same list and names
 * the reports that still carry it.
 */
#include "compiler/clauses.h"
#include "compiler/statements/report_statements.h"

code_link get_report(std::string_view name) {
    const code_link newest = get_code(0, op_header::h_reports);
    if (!name.empty())
        for (const code_link report : code_list(newest, report_rec::next))
            if (same_name(code_text(get_code(report, report_rec::name)), name)) return report;
    code_link report = getbss(report_rec::size);
    prepend_record(code_at(0, op_header::h_reports), report_rec::next, report);
    if (!name.empty()) {
        put_code(report, report_rec::name, putstr(name));
        put_code(report, report_rec::flags, report_rec::undefined);
    }
    return report;
}

// An operand of 0 sets no limit and a chain has no value yet, so neither can be exceeded. With a
// length of 60, row 60 still fits and row 61 does not.
static bool is_below(code_link record, be24_at place, std::uint32_t value) {
    const std::uint32_t now = get_code(record, place);
    return now != 0 && !is_chain(now) && now < value;
}

bool exceeds_report(code_link report, std::uint32_t row, std::uint32_t column) {
    return is_below(report, report_rec::length, row) || is_below(report, report_rec::width, column);
}

void undef_reps() {
    for (const code_link report : code_list(get_code(0, op_header::h_reports), report_rec::next))
        if (get_code(report, report_rec::flags) & report_rec::undefined)
            err_msg("REPORT referenced but not defined", code_text(get_code(report, report_rec::name)));
}
