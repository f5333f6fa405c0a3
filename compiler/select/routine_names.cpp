// The columns of a SELECT in a routine that has fields of their names.
#include <algorithm>

#include "compiler/definitions/fields.h"
#include "compiler/definitions/object_layouts.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expressions.h"
#include "compiler/expressions/operand_counts.h"
#include "compiler/select/select_parts.h"

routine_names named_in_routine;

// --- before the clauses are read ---

static bool ends_select() {
    switch (wordid) {
        case kw_union: return true;
        case kw_outer:
        case kw_optional:
        case kw_left: return false;
        default: return ends_statement();
    }
}

static bool ends_from_list() {
    return wordid == kw_where || wordid == kw_group || wordid == kw_having || wordid == kw_order ||
           ends_select();
}

static std::vector<code_link> objects_ahead() {
    std::vector<std::string> words = gw_words_ahead(ends_from_list);
    const auto from = std::ranges::find(words, "from");
    if (from != words.end()) words.erase(words.begin(), from + 1);
    std::vector<code_link> objects;
    for (const std::string& name : words)
        if (find_program_object(name) != 0 || find_dictionary_object(name) >= 0)
            objects.push_back(getobject(name));
    return objects;
}

// What a name in the select list means depends on the objects behind it, and in a condition on the names
// behind that one.
routine_names read_names_ahead() {
    if (local_fields().empty()) return {};
    routine_names names{.objects = objects_ahead()};
    for (const std::string& name : gw_words_ahead(ends_select)) {
        const code_link own = name.starts_with(':') ? local_field(std::string_view(name).substr(1)) : 0;
        if (own != 0) names.with_colon.push_back(own);
    }
    return names;
}

// --- names ---

static bool has_colon(code_link own) {
    return std::ranges::find(named_in_routine.with_colon, own) != named_in_routine.with_colon.end();
}

bool means_routine_field(std::string_view name) {
    const code_link own = local_field(name);
    return own != 0 && !columns.selected_itself && !in_aggregate && !has_colon(own);
}

// A value that the select list assigns to the routine's field comes before the column.
static bool is_computed(code_link own) {
    return std::ranges::any_of(items_of(current_select), [&](code_link item) {
        return field_of(item) == own && item_has(item, sel_item_rec::computed);
    });
}

code_link column_behind(code_link from, std::string_view name) {
    const code_link own = local_field(name);
    if (own == 0 || (from == 0 && is_computed(own))) return 0;
    std::vector<code_link> objects = named_in_routine.objects;
    for (code_link entry : entries_of(current_select)) objects.push_back(object_of(entry));
    if (from != 0) objects = {object_of(from)};
    for (code_link object : objects) {
        if (from == 0 && (get_code(object, object_rec::o_flags) & object_rec::no_joins)) continue;
        const code_link field = field_in_record(object, name);
        if (field == 0) continue;
        note_field_format(field);
        return field;
    }
    return 0;
}

// --- reports ---

// The FROM entries that have a column of the name by which an item is the routine's field.
static std::vector<code_link> hidden_by(code_link item) {
    if (std::ranges::find(named_in_routine.of_routine, item) == named_in_routine.of_routine.end()) return {};
    std::vector<code_link> entries = entries_of(current_select);
    std::erase_if(entries, [&](code_link entry) {
        return keeps_fields_apart(entry) || !holds_name(object_of(entry), column_name(item));
    });
    return entries;
}

// How to name the column. With its object's name one that several objects share would no longer join them.
static std::string way_to_column(code_link item, bool own_allowed) {
    const std::vector<code_link> entries = hidden_by(item);
    if (entries.size() != 1) return "Rename the routine's field, which hides the column";
    const std::string name = column_name(item);
    std::string way = "Write " + std::string(entry_name(entries.front())) + '.' + name + " for the column";
    if (own_allowed) way += ", or :" + name + " for the routine's field";
    return way;
}

namespace {

// What a value is made of.
struct named_values {
    bool column = false;
    code_link hiding = 0;  // the item of a routine's field that hides a column

    void add(const named_values& other) {
        column |= other.column;
        if (hiding == 0) hiding = other.hiding;
    }
};

}  // namespace

static std::vector<code_link> doubted;  // the items that were reported

static named_values values_in(code_link chain);

static named_values value_of(code_link operation) {
    named_values value;
    switch (get_code(operation, op_record::code)) {
        case op_push_column: {
            const code_link item = get_code(operation, op_column_operands::item);
            value = values_in(get_code(operation, op_column_operands::subscript));
            if (!is_host(item))
                value.column = true;
            else if (!hidden_by(item).empty())
                value.hiding = item;
            break;
        }
        case op_push_aggregate:
        case op_push_object_ref:
        case op_push_field_ref: value.column = true; break;
        case op_argument: return values_in(get_code(operation, op_argument_operands::chain));
        case op_choose:
            value.column = values_in(get_code(operation, op_choose_operands::condition)).column;
            value.add(values_in(get_code(operation, op_choose_operands::when_true)));
            value.add(values_in(get_code(operation, op_choose_operands::when_false)));
            break;
        default: break;
    }
    return value;
}

// What names no column is the same for every row, so somebody took the routine's field for the column.
static void doubt(const named_values& value, int (*report)(std::string_view, std::string_view)) {
    if (value.column || value.hiding == 0) return;
    const reports_at at_the_name(line_of(value.hiding));
    report(way_to_column(value.hiding, true), column_name(value.hiding));
    doubted.push_back(value.hiding);
}

// All that a chain names. On the way its comparisons are checked; BETWEEN and IN are one each.
static named_values values_in(code_link chain) {
    named_values all;
    std::vector<named_values> values;
    for (code_link operation : code_list(chain, op_record::next)) {
        const int code = get_code(operation, op_record::code);
        if (code == op_and || code == op_or) continue;
        const bool compares = code == op_compare;
        const std::size_t taken = compares ? 2 : operands_taken(operation);
        if (values.size() < taken) return all;
        named_values value = compares ? named_values{} : value_of(operation);
        for (std::size_t i = 0; i < taken; i++) {
            value.add(values.back());
            values.pop_back();
        }
        all.add(value);
        if (!compares || (get_code(operation, op_condition::flags) & op_condition::keep_left))
            values.push_back(value);
        else
            doubt(value, err_msg);
    }
    return all;
}

void check_hidden_columns() {
    doubted.clear();
    values_in(get_code(current_select, select_rec::where));
    for (code_link item : items_of(current_select))
        doubt(values_in(get_code(item, sel_item_rec::expression)), warn_msg);
    for (code_link item : named_in_routine.of_routine) {
        if (std::ranges::find(doubted, item) != doubted.end() || hidden_by(item).empty()) continue;
        const reports_at at_the_name(line_of(item));
        inform_msg("The routine's field is meant, not the column", column_name(item));
        doubted.push_back(item);
    }
}

// Whether WHERE lets only rows through that have the value of the routine's field in that column.
static bool always_equals(code_link column, code_link own) {
    if (!item_has(column, sel_item_rec::one_equality)) return false;
    const code_link bound = get_code(get_code(column, sel_item_rec::ranges), key_range_rec::bounds);
    const code_link value = get_code(bound, key_bound_rec::value);
    return get_code(value, op_record::code) == op_push_column &&
           field_of(get_code(value, op_column_operands::item)) == own;
}

bool select_gives_value_of(code_link select, code_link own) {
    return std::ranges::any_of(items_of(select), [own](code_link item) {
        return is_stored(item) && column_name(item) == name_of_field(own) && always_equals(item, own);
    });
}

// In the sections the name is the routine's field. Where the SELECT gives that a value, or takes its value by
// the name alone, it is meant.
void warn_of_hidden_columns() {
    for (code_link own : local_fields()) {
        bool hidden = false, meant = false;
        for (code_link item : items_of(current_select)) {
            if (field_of(item) == own)
                meant |= !has_colon(own) || item_has(item, sel_item_rec::computed);
            else if (is_stored(item) && item_has(item, sel_item_rec::selected) &&
                     column_name(item) == name_of_field(own) && !keeps_fields_apart(entry_of(item)))
                hidden |= !always_equals(item, own);
        }
        if (hidden && !meant) warn_of_hidden_field(own, record_use::selected);
    }
}

void refuse_joined_value(code_link item) {
    err_msg(hidden_by(item).empty() ? "Column not in any tables selected" : way_to_column(item, false),
            column_name(item));
}
