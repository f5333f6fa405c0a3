// What the report statements share.
#pragma once

#include "runtime/reports/reports.h"
#include "spool/spool.h"

// A report that a statement works on. It shares the context, because a page header may finish its own report.
struct active_report {
    op_link record;  // report_rec
    std::shared_ptr<spool_ctx> context;

    spool_ctx* operator->() const { return context.get(); }
    spool_ctx& operator*() const { return *context; }
    bool has(std::uint32_t flags) const { return (context->flags & flags) != 0; }
};

// Makes the report the current one. The run ends when it isn't open.
active_report select_report(op_link report);

// Ends the run when something of the report could not be written.
[[noreturn]] void report_write_failed(const active_report& report);
inline void check_written(const active_report& report) {
    if (report->write_error != 0) report_write_failed(report);
}

void enter_print_section(spool_ctx& report, op_link name);
