// A compiled enquiry: its statement and sub-selects with their objects, fields, columns and clauses. The
// statement compiler builds it, the planner adds the way of access, and the selection runs from it alone.
// Expressions are chains of the compiler's code area, which name fields, aggregates and sub-selects by
// number.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "compiler/expressions/expressions.h"
#include "compiler/output/emission.h"
#include "dbaccess/object_info.h"
#include "enquiry/common/extract.h"
#include "enquiry/runner/selection/value_set.h"
#include "lib/values/column_type.h"
#include "runtime/select/accumulator.h"
#include "runtime/select/object_cursor.h"

struct query_head;
struct query_field;
class held_records;

// How a leading part of the chosen index is limited: by a field whose value is known before, else by ranges.
struct key_limit {
    const query_field* joined_to = nullptr;
    std::vector<value_range> ranges{};
};

struct query_object {
    std::string name;  // the alias, when there is one
    object_layout layout;
    int dictionary = -1;
    int from_pos = 0;  // from 1
    bool is_optional = false;
    int given_index = 0;  // by ON INDEX

    int index = 0;  // the plan's; 0 without any
    std::vector<key_limit> limits;
    long records = 0;

    object_info* file = nullptr;
    object_cursor cursor;  // holds the current record
    bool is_null = false;  // an optional object without a match: there is none
    long times_begun = 0;
    std::shared_ptr<const held_records> held{};  // from the second time on, where they help
};

// A field of a record, or a calculated column. `xtr_column::offset` is its place in the row.
struct query_field : xtr_column {
    std::uint32_t number = 0;
    query_head* head = nullptr;
    std::string prefix;
    int line = 0;  // of its first mention

    query_object* object = nullptr;
    int record_offset = 0;
    query_field* outer = nullptr;          // stands for this field of the enclosing statement
    const query_field* copy_of = nullptr;  // must have the bytes of this one: an automatic join
    const query_field* sought = nullptr;  // what a null record stands for, also where it has no room for that
    std::uint32_t ring = 0;               // the same for all fields that have one value in every selected row

    bool is_calculated = false;
    unsure about = unsure::nothing;  // its value, if that is a moment
    code_link expression = 0;
    bool has_aggregate = false;
    std::vector<std::size_t> inputs;  // that its value is made from
    std::optional<double> excess;     // its latest value, when its bytes can't hold that
    bool is_undefined = false;        // was reported; stands in so that further errors are found

    bool is_selected = false;
    bool serves_inner_only = false;  // was made for a sub-select; the statement itself does not know its name
    bool serves_groups = false;      // is read after its record has gone, when rows are grouped
    bool in_row = false;
    std::uint8_t* place = nullptr;  // in the current record, or in the row that is being made

    int width() const { return length * occurs; }
    object_field form() const {
        return {0,    name, 0, static_cast<std::uint16_t>(length), static_cast<std::uint16_t>(occurs),
                desc, type};
    }
};

struct order_entry {
    query_field* field;
    bool descending = false;
};

struct query_aggr {
    accumulator total;
    code_link argument = 0;
    const query_field* distinct_field = nullptr;  // the argument, when each of its values counts once
};

struct field_assignment {
    query_field* field;
    code_link subscript, value;
};

enum class statement_kind { select, insert, update, remove };
enum class select_mode { value, all, any, exists };

struct query_head {
    statement_kind kind = statement_kind::select;
    query_head* parent = nullptr;
    select_mode mode = select_mode::value;  // of a sub-select
    bool is_correlated = false;

    std::vector<query_object*> objects;  // as in FROM; after planning as they are read
    std::vector<query_field*> fields;
    std::vector<query_field*> selected;
    std::vector<query_aggr*> aggregates;
    std::vector<field_assignment> assignments;
    bool is_distinct = false;
    code_link where = 0, having = 0;
    bool where_uses_columns = false;  // calculated ones
    std::vector<order_entry> group;
    // Rows are put in the first order and then grouped; the second one is for the groups.
    std::vector<order_entry> row_order, group_order;

    query_object* target = nullptr;  // of an INSERT
    std::vector<object_field> target_fields;

    bool is_joining = false;      // the records just read are tested
    std::uint32_t read_lock = 0;  // get_lock while records are changed as they are read

    // The row holds the selected columns, then the hidden ones.
    std::vector<std::uint8_t> row;
    const std::uint8_t* group_row = nullptr;  // while set, fields are read from here

    bool has_result = false;  // of a sub-select
    std::size_t result_rows = 0;
    std::vector<std::uint8_t> first_result;
    value_set result;                       // for ALL and ANY
    std::deque<std::string> waiting_texts;  // of the expression in which it stands

    bool is_grouped() const { return !aggregates.empty() || !group.empty() || having != 0; }
};

struct query_input {
    code_link literal = 0;  // the operation that gets the value
    column_type type = column_type::alpha;
    std::string prompt{}, help{};
    word_id letter_case = 0;  // kw_upper_case or kw_lower_case
    int justify = 0;
};

enum class output_format { list, report, commas, bars, spreadsheet };

// Nothing moves once it is entered. Chains number the entries from 1.
struct compiled_enquiry {
    std::deque<query_head> heads;  // the statement, then its sub-selects
    std::deque<query_object> objects;
    std::deque<query_field> fields;
    std::deque<query_aggr> aggregates;
    std::vector<query_input> inputs;  // in the order of the text
    output_format format = output_format::list;
    std::string sheet_name;

    query_head& statement() { return heads.front(); }
};
inline compiled_enquiry enquiry;

inline void join_rings(const query_field& a, const query_field& b) {
    const std::uint32_t gone = a.ring, kept = b.ring;
    for (query_field* const field : a.head->fields)
        if (field->ring == gone) field->ring = kept;
}

inline query_field& field_numbered(std::uint32_t number) {
    return enquiry.fields[number - 1];
}
