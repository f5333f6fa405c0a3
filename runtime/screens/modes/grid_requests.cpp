// This runtime has no data grids of its own to sort, filter, total or export. Whoever asks for that ends the
// program with a report that names it.
#include "runtime/screens/modes/grid_requests.h"

#include "display/client/grid_view.h"
#include "runtime/program/errors.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/showing/grid_export.h"

bool column_sort_requested() {
    return di_sort_ids[0] != 0;
}

void sel_set_col_sort() {
    not_available("Sorting by columns");
}

void sel_set_col_filter() {
    if (di_filters && !di_filters->empty()) not_available("A column filter");
}

void sel_set_pcs_col_filter() {
    if (!scr->customisation) return;
    for (const cust_entry& entry : scr->customisation->entries)
        if (entry.type == cust_accept && !entry.name.empty() && !entry.filter.empty())
            not_available("A column filter");
}

void sel_give_col_aggr() {
    not_available("The aggregate of a column");
}

void export_data_grid(int) {
    not_available("The export of a data grid");
}
void export_column(int, std::string_view, char, bool, std::string_view) {
    export_data_grid(di_key_export);
}
void export_by_trigger(const std::vector<std::string>&) {
    export_data_grid(di_key_export_custom);
}
