// What the statements behind "format is lst" ask for.
#pragma once

#include <array>
#include <cstddef>
#include <deque>
#include <string>
#include <vector>

#include "enquiry/common/row_sort.h"
#include "reports/list/calculations.h"
#include "reports/list/list_columns.h"

inline constexpr int longest_line = 2048;
inline constexpr int most_heading_lines = 9;

// An expression in a title or label line.
struct title_value {
    list_expression value;
    shown_form shown;
    int position;
};

struct heading_line {
    std::u32string text = std::u32string(longest_line, U' ');  // of column_letters
    std::vector<title_value> values{};
};

// One level of subtotals. It breaks when its set changes; or, with limits, when its one column passes one.
struct subtotal_node {
    struct limit {
        double number;
        std::string text;
    };

    list_column* column;
    field_set breaks;
    std::vector<limit> limits{};
    std::ptrdiff_t limits_reached = 0;
    running_sum sum{};
};

struct sort_column {
    const list_column* column;
    bool descending;
};

struct list_section {
    // Title or label lines, and below them the titles of the columns.
    std::array<heading_line, most_heading_lines> heading;
    int title_line_count = 1, heading_line_count = 0;
    bool has_title_lines = false, has_labels = false, no_headings = false;
    int label_width = 80, labels_in_row = 1;

    field_set order;  // as FIELD ORDER begins it; the layout adds the other columns
    std::vector<sort_column> sort;

    std::vector<field_set> new_page_sets, unique_sets;
    bool unique_records = false;  // one line for each run of records that agree in `record_set`
    field_set record_set;

    std::deque<subtotal_node> subtotals;  // the outermost first
};

extern list_section section;

// Reads the section from the enquiry, and reports its errors. The extract's columns must be known.
void read_section();

// Places the columns and their titles, and may change the report's width.
void lay_out_list();
