// What the files of the statement compiler share. Functions that return int give 0, or not 0 after an error
// that was reported.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "enquiry/runner/query.h"
#include "language/scanner.h"

// "object.*", or "*" with an empty name: its fields go in before this column.
struct whole_object {
    std::string name;
    std::size_t position;
};

// The statement or sub-select being compiled.
struct select_scope {
    query_head* head = nullptr;
    select_scope* outer = nullptr;
    enum { other, select_list, where, having } clause = other;
    query_field* column = nullptr;    // whose expression is being compiled
    query_field* assigned = nullptr;  // by SET
    bool names_whole_array = false;
    bool has_broken_sub_select = false;  // whose end is not known, so that compiling can't go on
    std::vector<whole_object> stars{};
    std::vector<query_field*> expected_from_stars{};  // by ORDER BY and GROUP BY
};
extern select_scope* scope;

// select_clauses.cpp. The word that starts the clause is read.
int do_select();
int do_where();

// select_list.cpp
int do_fld_select();

// operands.cpp
void install_operands();
int field_subscript(const query_field& field, code_link& chain);
int check_sub_selects(code_link chain);  // that none takes part in arithmetic

// inputs.cpp. Until it is answered an INPUT is this operation, which has room for the operands of a literal.
inline constexpr op_code op_push_input = op_accept;
int putinput();

// names.cpp
struct qualified_name {
    std::string prefix, name;
};
qualified_name split_name(std::string_view written);
query_field& new_field(query_head& head);
query_field* find_field(const query_head& head, const qualified_name& named);
query_field* add_field(const qualified_name& named);  // null when it clashes with another one
query_object* add_object(const std::string& name, const std::string& dictionary_name);
const object_field* field_named(const query_object& object, std::string_view name);
bool may_use_field(const query_object& object, const object_field& field);  // reports a refusal
void select_field(query_field& field, std::size_t position);
void end_query();  // gives every field its object

// unjoined_objects.cpp. For a statement whose fields have their objects.
void warn_of_unjoined_objects(const query_head& head);
