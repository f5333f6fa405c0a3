// Warns of objects that have a field in common and aren't joined, as with "*", which names none.
#include <algorithm>
#include <functional>

#include "compiler/select/joined_groups.h"
#include "enquiry/runner/statement/statement_parts.h"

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

static bool is_in_first_key(const query_object& object, std::string_view name) {
    const std::uint32_t field = field_named(object, name)->field;
    return !object.layout.keys.empty() &&
           std::ranges::count(object.layout.keys.front().parts, field, &object_key_part::field) != 0;
}

// None when the statement names a common field.
static std::string_view unnamed_key_field(const query_head& head, const query_object* a,
                                          const query_object* b) {
    std::string_view found;
    for (const object_field& field : a->layout.fields) {
        if (!field_named(*b, field.name)) continue;
        const auto is_joining = [&](const query_field* own) {
            return own->copy_of && own->name == field.name;
        };
        if (std::ranges::any_of(head.fields, is_joining)) return {};
        if (is_named_of(head, a, field.name) && is_named_of(head, b, field.name)) return {};
        if (found.empty() && (is_in_first_key(*a, field.name) || is_in_first_key(*b, field.name)))
            found = field.name;
    }
    return found;
}

static std::string_view unnamed_common_field(const query_head& head, const query_object* a,
                                             const query_object* b) {
    const auto is_common = [b](const object_field& field) { return field_named(*b, field.name); };
    const auto common = std::ranges::find_if(a->layout.fields, is_common);
    if (common == a->layout.fields.end()) return {};
    return is_named_of(head, a, common->name) && is_named_of(head, b, common->name) ? "" : common->name;
}

void warn_of_unjoined_objects(const query_head& head) {
    if (head.objects.size() < 2 || head.is_correlated) return;
    joined_groups<const query_object*> groups;
    for (const query_field* const field : head.fields)
        if (field->copy_of) groups.join(field->object, field->copy_of->object);
    groups.join_compared(head.where, add_objects_in);
    const auto common_field = [&head](const query_object* a, const query_object* b, bool only_of_keys) {
        return only_of_keys ? unnamed_key_field(head, a, b) : unnamed_common_field(head, a, b);
    };
    groups.warn_of_unjoined(head.objects, common_field, std::mem_fn(&query_object::name));
}
