// The values of a running statement: where its fields lie, and what the evaluator gets for them.
#pragma once

#include "enquiry/common/evaluator.h"
#include "enquiry/runner/query.h"
#include "lib/values/column_type.h"

extern const program_values enquiry_values;

void place_columns(query_head& head);  // in the row
// The same, and gives every field the place of its value. The files must be open.
void lay_out_row(query_head& head);
std::vector<xtr_column> visible_columns(const query_head& head);

inline const std::uint8_t* value_of(const query_field& field) {
    if (field.head->group_row && field.in_row) return field.head->group_row + field.offset;
    return field.outer ? value_of(*field.outer) : field.place;
}

// Computes a column into a row. False when its bytes can't hold the value.
bool calculate_column(query_field& column, std::uint8_t* row);
[[noreturn]] void column_overflow(const query_field& column);

// Takes the value off the stack into a field. False when that can't hold the number; a text is cut, and
// `run.cut_fields` tells. A time beyond midnight, which nobody could read, is only copied.
bool put_top_value(std::uint8_t* place, field_desc desc, column_type type, std::string_view name,
                   bool is_calculated);
bool assign(const field_assignment& set);  // the same
