// Reports on their way to a printer. What fails has been told to the user, and leaves the report unprinted.
#pragma once

#include "printmgr/reports/report_list.h"
#include "printmgr/settings/print_setup.h"

bool print_report(report_file& report, const print_setup& setup);  // doesn't mark it

// Held from before a report is printed until it is marked, so that runs at the same time print it once. Who
// prints a single report holds one too, but goes on without it: the user has asked for that report. A killed
// process loses its claims.
class print_claim {
  public:
    explicit print_claim(const std::string& report);
    bool is_anothers() const { return refused; }

  private:
    stored_file file;
    bool refused;
};

// Prints, each on its own form and to its end, the reports that wait for it, marks them and tells how many.
// Those that somebody else is printing are his. False when one was left out or failed.
bool do_print_all(report_list& list, const print_setup& setup, bool batched_only);

void announce(int text_number, const report_facts& report);  // "Now printing NAME - TITLE"
