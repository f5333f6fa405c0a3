// What the user of a data grid asks for through the workstation client, and the column filters that a
// customisation keeps.
#pragma once

bool column_sort_requested();
void sel_set_col_sort();    // starts the screen's selection anew in that order
void sel_set_col_filter();  // does nothing without a request
void sel_set_pcs_col_filter();
void sel_give_col_aggr();
void export_data_grid(int key);
