// The report statements. A report of 0 is the default one.
#pragma once

#include "runtime/program/program_state.h"

int report(op_link report, bool show_message, op_link error_end, bool from_statement);  // 0, or -1
void rep_finish(op_link report);
void report_section(op_link report, op_link path, int flags, std::uint32_t foreground,
                    std::uint32_t background, std::uint32_t scale, op_link style_class);
void print(op_link report, op_link item);
void skip(op_link report, std::uint32_t count, bool to_line);
void need(op_link report, std::uint32_t count);
void page(op_link report, bool no_header, bool no_footer, bool automatic);
void set_report_value(op_link report, op_link value, int target);  // SET DEFAULT, SET PAGE-NUMBER
