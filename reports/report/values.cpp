/*
 * Ties the report's columns and aggregates to the expression compiler and the evaluator. While the
 * source is compiled, names become push operations that carry a column's or an aggregate's number,
 * and a new aggregate also joins the list last given to collect_aggregates_in. When the report
 * runs, those numbers lead back to bytes in the record or to running totals, and values pass over
 * the value stack. start_expressions hands over the functions for both phases.
 */
#include "reports/report/values.h"

#include <cmath>
#include <limits>
#include <optional>
#include <set>

#include "compiler/expressions/expressions.h"
#include "display/display.h"
#include "enquiry/common/generator.h"
#include "enquiry/common/result_size.h"
#include "language/compile_messages.h"
#include "lib/program_hooks.h"
#include "lib/values/value_stack.h"
#include "reports/report/parsing.h"

namespace rpt {

// fld_addr gives out addresses in this buffer and without_number remembers some of them, so it
// must not be reallocated once values have been stored.
std::vector<std::uint8_t> record;
// Null until collect_aggregates_in is called, which has to happen before put_aggr runs.
static aggregate_list* aggr_list;

// Fields and aggregates are numbered from 1.
static const rpt_column& column_of(std::uint32_t number) {
    return report.fields[number - 1];
}

// --- compiling ---

void add_column(const xtr_column& column, bool is_extracted) {
    // The size is read before the push, so the first column gets number 1 and the numbers have no
    // gaps.
    report.fields.push_back({column, is_extracted, static_cast<std::uint32_t>(report.fields.size() + 1)});
}

// Columns count from 1, which leaves 0 free to say that none was found. A found one is entered in
// shape too, where put_aggr looks up whether its argument is numeric.
static std::uint32_t column_reference(std::string_view) {
    const rpt_column* const column = named_column();
    if (!column) return 0;
    shape.add_field(column->name, column->desc, column->type);
    return column->number;
}

// Empty when the word isn't a name and nothing was tried, 1 when the name isn't a column, 0 once
// the operation is in the code.
static std::optional<int> put_column(std::uint32_t) {
    if (wordid != w_name) return {};
    const std::uint32_t number = column_reference(word);
    if (number == 0) return 1;
    const code_link push = genop(op_push_field);
    put_code(push, op_push_field_operands::field, number);
    put_code(push, op_push_field_operands::subscript, subscript(column_of(number).occurs));
    return 0;
}

void collect_aggregates_in(aggregate_list& list) {
    aggr_list = &list;
}

static std::uint32_t put_aggr(word_id function, bool distinct, code_link argument) {
    rpt_aggregate& aggregate = report.aggregates.emplace_back();
    aggregate.total.function = aggregate_of_word(function);
    aggregate.total.distinct = distinct;
    aggregate.total.numeric = !shape.alpha();
    aggregate.argument = argument;
    // The list keeps a pointer to the new element, so report.aggregates must not move its elements
    // when it grows. The size returned is the element's number, from which pushaggr and
    // only_aggregate_of subtract 1.
    aggr_list->push_back(&aggregate);
    return static_cast<std::uint32_t>(report.aggregates.size());
}

const rpt_column* only_column_of(code_link chain) {
    return is_only(chain, op_push_field) ? &column_of(get_code(chain, op_push_field_operands::field))
                                         : nullptr;
}

const rpt_aggregate* only_aggregate_of(code_link chain) {
    if (!is_only(chain, op_push_aggregate)) return nullptr;
    return &report.aggregates[get_code(chain, op_aggregate_operands::aggregate) - 1];
}

// --- running ---

[[noreturn]] static void suberror(const rpt_column& column, long subscript) {
    constexpr int first_row = 5, rows = 6, left = 10;
    di_window* const window = di_get_std_win();
    disp_clear_area(window, first_row, 0, rows, DISP_COLS, di_clear_all);
    disp_beep();
    disp_textf(window, 0, first_row + 1, left, "*** %s ***", text_of(report_text::subscript_error));
    disp_textf(window, 0, first_row + 3, left, "%s      : %s", text_of(report_text::field_name),
               column.name.c_str());
    disp_textf(window, 0, first_row + 4, left, "%s : %ld", text_of(report_text::subscript_value), subscript);
    errflg = -1;  // so the end waits for the user
    tidy_up(-1);
}

std::uint8_t* fld_addr(const rpt_column& column, code_link subscript) {
    std::uint8_t* const first = record.data() + column.offset;
    if (subscript == 0) return first;
    const long occurrence = subscript_value(subscript);
    // Occurrences count from 1. With 3 of them, each 4 bytes long, subscript 3 lies 8 bytes behind
    // the first, while 0 and 4 end the program.
    if (occurrence < 1 || occurrence > column.occurs) suberror(column, occurrence);
    return first + (occurrence - 1) * column.length;
}

// Fields whose number was divided by zero or has outgrown them, which their bytes can't tell.
static std::set<const std::uint8_t*> without_number;

void push_value(const rpt_column& column, const std::uint8_t* occurrence) {
    // store_value recognises the NaN pushed here and marks its own target in turn, so a missing
    // number passes on from field to field.
    if (!without_number.empty() && without_number.contains(occurrence))
        return push_number(std::numeric_limits<double>::quiet_NaN(), column.type);
    push_column(occurrence, column.desc, column.type);
}

void store_value(const rpt_column& column, std::uint8_t* occurrence) {
    const field_desc desc = column.desc;
    if (!is_numeric(desc)) return store(occurrence, desc, column.type);
    // A plain number may lose its sign, as in a program. A date or time below 0 would become another one.
    const bool drops_sign = !(desc & fd_signed) && !is_date_or_time(column.type);
    // For -5 in an unsigned plain field the check below looks for 5, so the lost sign isn't taken
    // for an overflow. In a date field it looks for -5.
    const double number = stack[sp].number, kept = drops_sign ? std::fabs(number) : number;
    // store takes the value from the stack, so it is replaced there. The mark set below tells this
    // 0 from a real one.
    if (std::isnan(number)) stack[sp].number = 0;
    store(occurrence, desc, column.type);
    // A float field is marked for NaN alone. A good value takes an old mark off, or the same
    // address would still read as NaN in the next row.
    if (std::isnan(number) || !(desc & fd_float || holds_number(occurrence, desc, kept)))
        without_number.insert(occurrence);
    else if (!without_number.empty())
        without_number.erase(occurrence);
}

static void push_field(std::uint32_t number, code_link subscript) {
    const rpt_column& column = column_of(number);
    push_value(column, fld_addr(column, subscript));
}

static void pushaggr(std::uint32_t number) {
    report.aggregates[number - 1].total.push();
}

static field_argument load_top_field(std::uint32_t number, bool) {
    const rpt_column& column = column_of(number);
    return argument_for(fld_addr(column, 0), column.occurs, column.desc, column.type);
}

static report_argument report_place(std::uint32_t) {
    report_argument place;
    place.open = true;
    place.page = sf.page_no;
    place.line = sf.line_no;
    return place;
}

void proc_aggr(const aggregate_list& list) {
    for (rpt_aggregate* const aggregate : list) {
        // Where the total can do without the value, the argument isn't evaluated, so a wrong
        // subscript in it goes unnoticed.
        if (aggregate->total.needs_value()) {
            evaluate(aggregate->argument);
            aggregate->total.add();
        } else {
            ++aggregate->total.count;
        }
    }
}

void reset_aggr(const aggregate_list& list) {
    for (rpt_aggregate* const aggregate : list) aggregate->total.clear();
}

void start_expressions() {
    static constexpr operand_supplier operands{put_column, column_reference, put_aggr, true};
    start_evaluator(operands, {.push_field = push_field,
                               .push_aggregate = pushaggr,
                               .field = load_top_field,
                               .report = report_place});
}

}  // namespace rpt
