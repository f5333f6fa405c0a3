// A compiled report: its options, fields and sections. Statements form a tree; their expressions are chains
// of the expression compiler.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "compiler/output/emission.h"
#include "enquiry/common/extract.h"
#include "enquiry/common/html_cells.h"
#include "enquiry/common/row_sort.h"
#include "lib/values/column_type.h"
#include "runtime/select/accumulator.h"
#include "spool/line_code.h"

// The list generator lives in the same library, and has things of the same names.
namespace rpt {

inline constexpr int widest_line = 300;

// The working record holds the extract's columns, then the defined fields.
struct rpt_column : xtr_column {
    bool is_extracted = false;
    std::uint32_t number = 0;  // what expressions know it by
};

struct rpt_aggregate {
    accumulator total;
    code_link argument = 0;
};
using aggregate_list = std::vector<rpt_aggregate*>;

struct rpt_print_item {
    code_link value = 0;
    int column = 0;  // 0: behind the item before, unless `column_value` says where
    code_link column_value = 0;
    field_desc desc = 0;  // 0: a text of its own length
    column_type type = column_type::alpha;
    std::string edit_mask;
    report_attr attributes = 0;  // font 0 is the report's
    bool ends_line = false;
    const rpt_column* only_column = nullptr;  // when the value is nothing but that
    const rpt_aggregate* only_aggregate = nullptr;
};

struct skip_lines {
    int count;
};
struct skip_to_line {
    int line;
};
struct need_lines {
    int count;
};
struct new_page {
    bool no_header = false, no_footer = false;
};

struct assignment {
    const rpt_column* target = nullptr;
    code_link subscript = 0, value = 0;
    void (*apply)() = nullptr;  // the value stack's operator, for += and its kin
};

struct statement;
using statements = std::vector<statement>;

struct if_statement {
    struct branch {
        code_link condition;  // 0 for ELSE
        statements body;
    };
    std::vector<branch> branches;
};

struct while_statement {
    code_link condition = 0;
    statements body;
};

struct for_statement {
    assignment start;
    code_link limit = 0, step = 0;  // no step: 1
    bool down = false;
    statements body;
};

struct switch_statement {
    struct choice {
        std::vector<double> numbers;
        std::vector<std::string> texts;
        statements body;
    };
    code_link value = 0;
    bool by_bytes = false;
    std::vector<choice> cases;
    statements otherwise;
};

struct statement {
    std::variant<rpt_print_item, skip_lines, skip_to_line, need_lines, new_page, assignment, if_statement,
                 while_statement, for_statement, switch_statement>
        what;
};

struct section {
    statements body;
    aggregate_list aggregates;
};

struct rpt_group : section {
    std::vector<const rpt_column*> keys;
    bool has_changed = true;  // with the row that has just been read
};

struct report_program {
    int width = 132, depth = 60, length = 0, margin = 0;  // depth 0: pages never end by themselves
    report_attr default_font = 0;
    std::string form_type;
    std::vector<sort_key> order;

    std::deque<rpt_column> fields;
    std::deque<rpt_aggregate> aggregates;
    int record_size = 0;

    section rep_header, rep_footer, page_header, page_footer, detail;
    std::deque<rpt_group> before, after;
    bool have_rep_title = false;  // the report header prints before its first page
    html_columns table_columns;
};
extern report_program report;

// The latest one of that name, or null.
const rpt_column* find_column(std::string_view name);
void add_column(const xtr_column& column, bool is_extracted);

void parse();  // the source that the scanner has open; errors go to `outerr`
void gen_report(xtr_reader& extract);

}  // namespace rpt
