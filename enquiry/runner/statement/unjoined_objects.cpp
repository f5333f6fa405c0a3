// Warns of objects that have a field in common and aren't joined, as with "*", which names none: the
// statement takes every pair of their records.
#include <algorithm>

#include "compiler/select/joined_groups.h"
#include "enquiry/runner/statement/statement_parts.h"
#include "language/compile_messages.h"

using object_list = std::vector<const query_object*>;

static void add_objects_in(code_link op, object_list& found) {
    const auto add_all_in = [&found](code_link chain) {
        for (const code_link inner : code_list(chain, op_record::next)) add_objects_in(inner, found);
    };
    const int code = get_code(op, op_record::code);
    if (code == op_argument) add_all_in(get_code(op, op_argument_operands::chain));
    if (code != op_push_field) return;
    const query_field& field = field_numbered(get_code(op, op_push_field_operands::field));
    if (field.is_calculated) add_all_in(field.expression);
    if (field.object) found.push_back(field.object);
}

// Who names it with the prefix of each object wants all pairs, or has chosen their records.
static bool is_named_of(const query_head& head, const query_object* object, std::string_view name) {
    return std::ranges::any_of(head.fields, [&](const query_field* field) {
        return field->object == object && field->name == name && !field->prefix.empty();
    });
}

void warn_of_unjoined_objects(const query_head& head) {
    if (head.objects.size() < 2 || head.is_correlated) return;
    joined_groups<const query_object*> groups;
    for (const query_field* const field : head.fields)
        if (field->copy_of) groups.join(field->object, field->copy_of->object);
    groups.join_compared(head.where, add_objects_in);
    for (const query_object* const object : head.objects)
        for (const query_object* const other : head.objects) {
            if (groups.are_joined(object, other)) continue;
            const auto is_common = [other](const object_field& field) {
                return field_named(*other, field.name);
            };
            const auto common = std::ranges::find_if(object->layout.fields, is_common);
            if (common == object->layout.fields.end()) continue;
            if (is_named_of(head, object, common->name) && is_named_of(head, other, common->name)) continue;
            warn_msg("Not joined by '" + std::string(common->name) + "', so all pairs come",
                     object->name + ", " + other->name);
            groups.join(object, other);
        }
}
