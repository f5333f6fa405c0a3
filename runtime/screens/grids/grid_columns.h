// The columns that can be sorted, filtered and totalled: those ACCEPTs and DISPLAYs of the running screen's
// DETAIL that show a field without a subscript.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "display/display.h"
#include "runtime/program/program_state.h"

struct field_column {
    di_key key = 0;
    op_link field = 0;                        // field_rec
    op_link title = 0;                        // an operand
    std::optional<std::string> custom_title;  // stands in for it
    bool upper_case = false, lower_case = false;

    std::string_view field_name() const { return table_text(table_get(field, field_rec::f_name)); }
    bool is_selected() const;  // by the screen's SELECT
};

std::optional<field_column> column_with_key(di_key key);
std::optional<field_column> column_of_field(std::string_view name);

// "Cannot sort, filter or aggregate this field", with the name where one is known.
void refuse_column(std::string_view name = {});
