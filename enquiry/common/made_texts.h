// Texts that functions make of others. Columns keep them whole, since groups and comparisons go by them;
// lists and reports show as much as the table of functions allows for.
#pragma once

#include <algorithm>

#include "compiler/output/emission.h"
#include "enquiry/common/extract.h"
#include "language/function_table.h"

// Whether it is a function's text that the expression gives.
inline bool makes_text(code_link chain) {
    const code_link last = code_list(chain, op_record::next).back();
    if (get_code(last, op_record::code) != op_function) return false;
    const auto function =
        std::ranges::find(func_table, get_code(last, op_function_operands::function), &func_entry::code);
    return function->result != 0 && !is_numeric(function->result);
}

constexpr field_desc shown_length(field_desc made) {
    constexpr field_desc usual = 40;
    return std::min(made, usual);
}

// No dictionary tells the type of a column that holds such a text.
inline field_desc shown_desc(const xtr_column& column) {
    const bool is_made = column.dtype == column_type::none && !is_numeric(column.desc);
    return is_made ? shown_length(column.desc) : column.desc;
}
