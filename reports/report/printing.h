// Lines and pages of the report, into `sf` or onto the web page.
#pragma once

#include "reports/report/report_program.h"

namespace rpt {

// How far the run has come, which decides what a line of a web page looks like.
extern bool firsttime;   // the first row has not reached its detail yet
extern bool title_line;  // in the report header, before the first page header

void start_rep();
void finish_rep();

void print(const rpt_print_item& item);
void skip(int lines);
void skip_to(int line);
void need(int lines);
void page(bool no_header = false, bool no_footer = false);

void proc(const statements& block);

}  // namespace rpt
