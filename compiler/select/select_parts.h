// What the parts of the SELECT compiler share. A statement is read clause by clause into the records of
// `current_select`; names without an object prefix find their objects only when all of it is known.
#pragma once

#include <string>
#include <vector>

#include "compiler/clauses.h"
#include "compiler/select/select_policy.h"
#include "compiler/select/selects.h"
#include "lib/scoped_value.h"

// One SELECT while it is read: what has to wait until its columns have their objects.
struct select_draft {
    struct join_condition {
        code_link left, right;  // items
        int line;
    };
    struct column_number {
        code_link entry;  // of GROUP BY or ORDER BY, still without its item
        double number;
        bool orders, descending;
        int line;
    };

    code_link union_head = 0;
    std::vector<code_link> whole_objects = {};  // FROM entries, as the select list names them
    std::vector<join_condition> joins = {};
    std::vector<column_number> numbers = {};
};

// What put_sel_field allows in the expression that is being compiled, and what it met there.
struct column_context {
    bool only_aggregates = false;  // HAVING
    bool array_ok = false;         // an array without a subscript
    code_link whole_array = 0;     // the field of such an array
    bool aggr_used = false;
    bool selected_itself = false;  // the select list's item is the column that is named
};
extern column_context columns;

// What the current SELECT names, in a routine that has fields of its own. The first two are known before the
// clauses are read.
struct routine_names {
    std::vector<code_link> objects = {};     // those of the FROM list
    std::vector<code_link> with_colon = {};  // the routine's fields behind a colon
    std::vector<code_link> of_routine = {};  // the items of those without one
};
extern routine_names named_in_routine;

// --- records ---

inline std::vector<code_link> items_of(code_link select) {
    return code_list(get_code(select, select_rec::items), sel_item_rec::next);
}
inline std::vector<code_link> entries_of(code_link select) {
    return code_list(get_code(select, select_rec::from), sel_from_rec::next);
}
inline bool select_has(code_link select, int flags) {
    return get_code(select, select_rec::flags) & flags;
}
inline bool item_has(code_link item, int flags) {
    return get_code(item, sel_item_rec::flags) & flags;
}
inline bool entry_has(code_link entry, int flags) {
    return get_code(entry, sel_from_rec::flags) & flags;
}
inline code_link field_of(code_link item) {
    return get_code(item, sel_item_rec::field);
}
inline code_link entry_of(code_link item) {
    return get_code(item, sel_item_rec::from);
}
inline code_link object_of(code_link entry) {
    return get_code(entry, sel_from_rec::object);
}
inline bool is_host(code_link item) {
    return item != 0 && item_has(item, sel_item_rec::host_field);
}
// Whether an item's value is read from an object.
inline bool is_stored(code_link item) {
    return !item_has(item, sel_item_rec::host_field | sel_item_rec::computed);
}
inline bool keeps_fields_apart(code_link entry) {
    return get_code(object_of(entry), object_rec::o_flags) & object_rec::no_joins;
}
inline bool is_array(code_link field) {
    return get_code(field, field_rec::f_occurs) > 1;
}
inline bool holds_number(code_link field) {
    return is_numeric(get_code(field, field_rec::f_desc));
}
inline std::string column_name(code_link item) {
    return std::string(code_text(get_code(field_of(item), field_rec::f_name)));
}
inline std::string_view entry_name(code_link entry) {
    return code_text(get_code(object_of(entry), object_rec::o_name));
}

// --- routine_names.cpp ---

// A name may be that of a column and of a field that the routine has. The lists of the SELECT and its
// aggregates mean the column. Conditions and computed columns mean the routine's field, as the statements do,
// unless the SELECT also names that one by :name: who writes so tells the two apart.
bool means_routine_field(std::string_view name);  // in the expression that is being compiled
// The column of such a name, of `from` or, if that is 0, of an object that joins; 0 when the name is no field
// of the routine or none of the objects holds it.
code_link column_behind(code_link from, std::string_view name);
routine_names read_names_ahead();          // when the keyword has been read
void check_hidden_columns();               // when all is read: whether the routine's fields can be meant
void warn_of_hidden_columns();             // and which columns its sections can't reach
void refuse_joined_value(code_link item);  // one that stands in an ON condition, where only columns may

// --- items.cpp ---

// The name with the rest of "object.field", where the scanner made several words of that.
std::string get_qualified_name(std::string_view first_word);
code_link entry_for_object(code_link object);
code_link item_for_field(code_link from, code_link field);
code_link new_item(code_link from, code_link field);
code_link find_stored_item(code_link from, code_link field);  // 0 when there is none
void select_item(code_link item);                             // makes it the last column of the result
std::vector<code_link> result_columns(code_link select);
code_link push_column(code_link item);
int line_of(code_link record);  // where the source first names an item or FROM entry

bool is_join(code_link first, code_link second);     // whether two items lie on one ring
bool join_rings(code_link first, code_link second);  // false when they did already
void trace_select(const std::string& line);

// --- the clauses ---

void parse_select_list(select_draft& draft);
bool parse_from(select_draft& draft);  // false after an error that skipped the statement
void parse_group_by(select_draft& draft);
void parse_order_by(select_draft& draft);

// --- when all is read, in this order ---

void check_from_objects(const select_draft& draft, bool warn_of_host_fields);
void apply_join_conditions(const select_draft& draft);
void resolve_column_numbers(const select_draft& draft);
void analyse_where();
void list_object_fields();
void warn_of_unjoined_objects();
void compare_order_lists();

code_link new_select(code_link owner);
