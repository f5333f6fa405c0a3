// The report statements. A report of 0 is the default one: the unnamed report that was selected last.
#pragma once

#include "runtime/program/program_state.h"

struct report_argument;

int report(op_link report, bool show_message, op_link error_end, bool from_statement);  // 0, or -1
void rep_finish(op_link report);
void report_section(op_link report, op_link section);  // a report_section_rec; 0 leaves the current section
void print(op_link report, op_link item);
void skip(op_link report, std::uint32_t count, bool to_line);
void need(op_link report, std::uint32_t count);
void page(op_link report, bool no_header, bool no_footer, bool automatic);
// SET DEFAULT, SET PAGE-NUMBER. Without a default report, 0 is the current one.
void set_report_value(op_link report, op_link value, int target);

// For functions. Here 0 is the current report, or without one the default one.
report_argument report_state(op_link report);

// At the end of the current program: finishes all its reports but the spared ones, also when one fails. The
// names of those that could not be written are added to `lost`, for `report_lost_output` when nothing else
// remains to be done.
using spool_reports = std::vector<std::shared_ptr<spool_ctx>>;
void finish_reports(std::vector<std::string>& lost, const spool_reports& spared = {});
void report_lost_output(const std::vector<std::string>& lost);
