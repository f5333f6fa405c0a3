// The names of a converted enquiry's report.
#include "enquiry/builder/model/report_names.h"

#include <algorithm>

#include "compiler/definitions/name_checks.h"
#include "enquiry/builder/model/reader.h"

namespace zorenq {

// Settles what each value of the statement is called in the report. The constructor changes the
// model: it adds columns where a name is shared or a subscript can't be written. The lookups then
// answer from the maps it filled, which go by the address of a field's node, so they must be asked
// about the model's own nodes and not about copies. A field has one node for each occurrence, so a
// name is shared only if it has more nodes than that: 3 nodes for 3 occurrences are one field, 6
// are two.
static bool is_shared(const enq_field& field) {
    return std::ranges::count(enq.fields, field.name, &enq_field::name) > field.occurrences;
}

// Whether the report can calculate the expression from the statement's columns.
static bool suits_report(const text_lines& expression) {
    const words_used used = words_in(expression);
    return !used.needs_statement && std::ranges::all_of(used.names, [](const std::string& name) {
        const enq_field* const field = name.find('.') == name.npos ? getfield(name) : nullptr;
        return field && !is_shared(*field);
    });
}

// A name without a prefix joins the objects that have it: their columns then have one value.
static std::set<std::string> joining_names() {
    std::set<std::string> names = names_in_statement();
    for (const field_refs* list : {&enq.group_by, &enq.ordlist})
        for (const enq_field_ref& ref : *list)
            if (ref.field->bare) names.insert(ref.field->name);
    return names;
}

// "*" must stand alone, "object.*" need not.
static void star_for_each_object() {
    auto node = enq.fields.begin();
    for (const enq_object& object : enq.objects) {
        int count = 0;
        for (const enq_field& form :
             dictionary_fields(object.dictionary_name()).value_or(std::vector<enq_field>{}))
            count += form.occurrences;
        // With objects of 4 and 6 nodes, the first 4 become "a.*" and the next 6 "b.*". This
        // counts on the nodes standing in the order of the objects with no further column among
        // them, so stand_in_for calls it before it appends one.
        for (int done = 0; done < count && node != enq.fields.end(); ++done, ++node) {
            node->star = object.name + ".*";
            node->star_nodes = count;
        }
    }
    enq.all_fields = false;
}

const enq_field& report_names::stand_in_for(const enq_field& field) {
    if (stand_ins.contains(&field)) return *stand_ins[&field];
    if (enq.all_fields) star_for_each_object();
    enq_field column;
    column.name = dummyname();
    column.selected = true;
    column.expression = {full_name(field)};
    stand_ins[&field] = &append_field(enq.fields, column);
    return *stand_ins[&field];
}

report_names::report_names() {
    const std::set<std::string> joining = joining_names();
    for (enq_field& field : enq.fields) {
        // A calculation that the report can do itself stays unnamed, and value() then gives its
        // expression.
        if (field.is_unnamed() && !suits_report(field.expression)) field.name = dummyname();
        if (is_shared(field) && !joining.contains(field.name)) {
            hidden.insert(&field);
            stand_in_for(field);
        }
        // Neither groups nor ORDER BY take a subscript.
        if (field.unique != 0 && field.occurrences > 1) stand_in_for(field);
        for (const enq_field_ref& ref : field.breaks)
            if (ref.field->occurrences > 1) stand_in_for(*ref.field);
    }
    for (const field_refs* list : {&enq.newpage, &enq.unirec})
        for (const enq_field_ref& ref : *list)
            if (ref.field->occurrences > 1) stand_in_for(*ref.field);
    for (enq_field_ref& ref : enq.ordlist) {
        if (ref.field->occurrences == 1 || ref.whole) continue;
        // The direction is kept on the field and not on the reference, so the new column needs its
        // own copy.
        enq_field* const column = getfield(stand_in_for(*ref.field).name);
        column->descending = ref.field->descending;
        ref = {column};
    }
    for (const enq_field& field : enq.fields) taken.insert(field.name);
}

std::string report_names::value(const enq_field& field) const {
    if (hidden.contains(&field)) return group_key(field);
    if (!field.is_unnamed()) return subscripted_name(field);
    std::string text;
    // The lines "qty * " and "price " give "qty * price". For a blank line the search gives npos,
    // and npos + 1 wraps to 0, so the piece is empty.
    for (const std::string& piece : field.expression)
        text += (text.empty() ? "" : " ") + piece.substr(0, piece.find_last_not_of(' ') + 1);
    return text;
}

std::string report_names::group_key(const enq_field& field) const {
    const auto found = stand_ins.find(&field);
    return found == stand_ins.end() ? field.name : found->second->name;
}

std::string report_names::own_field(const std::string& wanted) {
    std::string name = wanted;
    // Only the first longest_name characters tell names apart. The wanted name is shortened to
    // make room for the number, so that the number isn't cut off: after "last-qty" come
    // "last-qty1" and "last-qty2".
    for (int number = 1; checkname(name) == name_taken || !taken.insert(name.substr(0, longest_name)).second;
         ++number) {
        const std::string digits = std::to_string(number);
        name = wanted.substr(0, longest_name - digits.size()) + digits;
    }
    return name;
}

std::string report_names::new_mark(const enq_field& field) {
    // An empty string means that no name was made yet. Asking own_field again would give another
    // name, as the first is taken by then.
    std::string& name = new_marks[occurrence_of(field, 1)];
    if (name.empty()) name = own_field("new-" + field.name);
    return name;
}

std::string report_names::last_value(const enq_field& field) {
    std::string& name = last_values[group_key(field)];
    if (name.empty()) name = own_field("last-" + field.name);
    return name;
}

}  // namespace zorenq
