// Warns of objects that have a field in common and aren't joined, as with "*", which names none: the
// statement takes every pair of their records. Objects joined through a third one may do without it, unless
// it belongs to a first key: several records then match in place of one.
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

static bool is_in_first_key(const query_object& object, std::string_view name) {
    const std::uint32_t field = field_named(object, name)->field;
    return !object.layout.keys.empty() &&
           std::ranges::count(object.layout.keys.front().parts, field, &object_key_part::field) != 0;
}

// None when the statement names a common field.
static const object_field* unnamed_key_field(const query_head& head, const query_object* a,
                                             const query_object* b) {
    const object_field* found = nullptr;
    for (const object_field& field : a->layout.fields) {
        if (!field_named(*b, field.name)) continue;
        const auto is_joining = [&](const query_field* own) {
            return own->copy_of && own->name == field.name;
        };
        if (std::ranges::any_of(head.fields, is_joining)) return nullptr;
        if (is_named_of(head, a, field.name) && is_named_of(head, b, field.name)) return nullptr;
        if (!found && (is_in_first_key(*a, field.name) || is_in_first_key(*b, field.name))) found = &field;
    }
    return found;
}

static const object_field* unnamed_common_field(const query_head& head, const query_object* a,
                                                const query_object* b) {
    const auto is_common = [b](const object_field& field) { return field_named(*b, field.name); };
    const auto common = std::ranges::find_if(a->layout.fields, is_common);
    if (common == a->layout.fields.end()) return nullptr;
    return is_named_of(head, a, common->name) && is_named_of(head, b, common->name) ? nullptr : &*common;
}

void warn_of_unjoined_objects(const query_head& head) {
    if (head.objects.size() < 2 || head.is_correlated) return;
    joined_groups<const query_object*> groups;
    for (const query_field* const field : head.fields)
        if (field->copy_of) groups.join(field->object, field->copy_of->object);
    groups.join_compared(head.where, add_objects_in);
    joined_groups<const query_object*> warned = groups;  // also joins those that a warning has named
    for (auto a = head.objects.begin(); a != head.objects.end(); ++a)
        for (auto b = a + 1; b != head.objects.end(); ++b) {
            const bool are_joined = groups.are_joined(*a, *b);
            if (are_joined ? groups.are_joined_directly(*a, *b) : warned.are_joined(*a, *b)) continue;
            const object_field* const common =
                are_joined ? unnamed_key_field(head, *a, *b) : unnamed_common_field(head, *a, *b);
            if (!common) continue;
            warn_msg("Not joined by '" + std::string(common->name) + "', so all pairs come",
                     (*a)->name + ", " + (*b)->name);
            warned.join(*a, *b);
        }
}
