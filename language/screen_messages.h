// Shows the reports of source errors in the standard window, page by page.
#pragma once

extern int err_start, err_end;  // first and last row of the area for reports, from 1
extern int err_curr;            // the row of the latest report, 0 before the first

void show_reports_on_screen();
