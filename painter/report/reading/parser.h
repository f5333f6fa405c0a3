// The two ways in which the report painter reads: the whole source for its outline, and the painted range for
// its objects. `use_language` has said whether it is an enquiry or a program.
#pragma once

#include <string>
#include <string_view>

#include "lib/values/column_type.h"
#include "painter/common/parse_errors.h"
#include "painter/report/model/model.h"

namespace painter::report {

enum class source_state { sound, has_errors, not_a_report };

// Fills `options`, `noncomm_lineno`, `ssect`, `scal` and the three sort lists; `atext` stays as it is. Errors
// and "Format is not RPT" have been shown and acknowledged, unless there are to be no reports.
source_state init_parse(std::string_view source, error_reports how = error_reports::acknowledged);

// Lays `atext` out into `painted` and onto the canvas. False when it has too many objects, or has errors and
// the user, asked, doesn't want to paint it.
bool parse(error_reports how);

// The lines of `atext` that the editor is given for an object: from `first` up to before `end`.
struct line_range {
    int first = 0, end = 0;
};
line_range end_edit(canvas_cell object);

std::string section_of(canvas_cell object);  // the heading under which it stands

// What the user has typed as the value of a print item.
struct typed_expression {
    bool has_errors = false;     // it is not one whole expression
    bool plain_literal = false;  // or nothing at all: no expression
    field_desc desc = 0;
    column_type type = column_type::numeric;
};
typed_expression check_expression(std::string_view text);

// An item's value and picture as the source writes them, in full and on one line, without comments.
std::string expression_text(canvas_cell object);
std::string picture_text(canvas_cell object);  // empty when it has none

}  // namespace painter::report
