// The report's fields and aggregates as the expression compiler and the evaluator see them.
#pragma once

#include <cstdint>
#include <vector>

#include "enquiry/common/evaluator.h"
#include "reports/report/report_program.h"

namespace rpt {

void start_expressions();  // before the first column is added
void collect_aggregates_in(aggregate_list& list);

// Null unless the chain pushes that and does nothing else.
const rpt_column* only_column_of(code_link chain);
const rpt_aggregate* only_aggregate_of(code_link chain);

// The current row, and the defined fields behind it.
extern std::vector<std::uint8_t> record;
// Ends the program with a message when there is no such occurrence.
std::uint8_t* fld_addr(const rpt_column& column, code_link subscript);
// One occurrence, onto the value stack and from there. A defined field, too, can be what is divided by zero.
void push_value(const rpt_column& column, const std::uint8_t* occurrence);
void store_value(const rpt_column& column, std::uint8_t* occurrence);

void proc_aggr(const aggregate_list& list);  // takes the current row in
void reset_aggr(const aggregate_list& list);
// Without rows there is a count, but no sum, average or extreme.
inline bool has_value(const rpt_aggregate& aggregate) {
    return aggregate.total.count > 0 || aggregate.total.function == aggregate_function::count;
}

}  // namespace rpt
