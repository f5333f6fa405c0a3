// What the user of a data grid asks for through the workstation client (display/client/grid_view.h), and the
// column filters that a customisation keeps. The caller shows the rows anew after each of these.
#pragma once

bool column_sort_requested();
void drop_column_requests();  // those that are refused: the next screen would take them
void sel_set_col_sort();      // starts the screen's selection anew in that order
void sel_set_col_filter();    // does nothing without a request
void sel_set_pcs_col_filter();
void sel_give_col_aggr();  // leaves the selection behind its last row
