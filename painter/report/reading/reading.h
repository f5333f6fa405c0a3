// What the readers of the outline and of the painted range share.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "enquiry/common/expression_text.h"
#include "painter/report/model/model.h"

namespace painter::report {

extern field_list locals;  // of the unit that is being read

// Reads the expression that starts with the next word. IN is an operator only when that is asked for.
struct read_value {
    bool sound = false;
    expression_size size;
    std::string text;       // evenly spaced
    bool is_plain = false;  // printed as it is described; what is calculated gets a digit more, and a sign

    field_desc desc() const;
};
enum class value_use { printed, column };  // of the select list
read_value getexpr(value_use use, bool with_in);

// How long a function's text can be, when its arguments say so.
std::optional<int> printed_length(word_id function, std::span<const known_argument> arguments);
std::optional<int> column_length(word_id function, std::span<const known_argument> arguments);

// The value of the current word, when it is a whole number.
std::optional<int> whole_number();

// The place that a layout has reached. Its column counts from the margin, and is 0 on a new row.
struct layout_place {
    int row = 0, column = 0;
    bool row_open = false;
};

// Adds a PRINT statement and its items to `painted`.
void dodisplay(const outline& text, int statement_index, layout_place& place);

std::string report_clause(const outline& text, text_span words);  // " on NAME" when these end with it

// The heading of the command group whose first word is the next one; empty after an error.
std::string read_heading();

void read_enquiry_head(text_span head);  // the select list and the lists of GROUP BY and ORDER BY
void loadgroup();                        // behind GROUP, ORDER or SORT

}  // namespace painter::report
