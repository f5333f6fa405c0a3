// The editors of an enquiry's clauses and list options. They change the model only, and leave `changed` to
// their callers.
#pragma once

namespace zorenq {

enum class condition_clause { having, where };
void mod_where(condition_clause clause);
void mod_comments();
void mod_title();
void mod_label();
void mod_width();
void no_headings();  // the choice of the output format
void sel_unique_records();
void mod_optional();  // the outer joins

}  // namespace zorenq
