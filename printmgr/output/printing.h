// Reports on their way to a printer. What fails has been told to the user, and leaves the report unprinted.
#pragma once

#include "printmgr/output/print_claim.h"
#include "printmgr/reports/report_list.h"
#include "printmgr/settings/print_setup.h"
#include "printmgr/texts.h"

// Doesn't mark it. In part: the range has left out pages, so that the next `-d` mustn't find it marked.
enum class print_result { failed, in_part, whole };
print_result print_report(report_file& report, const print_setup& setup, print_claim& claim);

// Prints, each on its own form and to its end, the reports that wait for it, marks them and tells how many.
// Those that somebody else is printing are his. False when one was left out or failed.
bool do_print_all(report_list& list, const print_setup& setup, bool batched_only);

void announce(txt doing, const report_facts& report);  // "Now printing NAME - TITLE"
