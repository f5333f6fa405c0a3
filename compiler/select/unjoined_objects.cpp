// Warns of objects that have a field in common which the statement doesn't name, so that nothing joins them.
// Who names it with each object's prefix wants every pair of their records.
#include <algorithm>
#include <iterator>

#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/select/joined_groups.h"
#include "compiler/select/select_parts.h"

static void add_entries_in(code_link operation, std::vector<code_link>& found) {
    const int code = get_code(operation, op_record::code);
    if (code == op_argument)
        for (const code_link inner :
             code_list(get_code(operation, op_argument_operands::chain), op_record::next))
            add_entries_in(inner, found);
    if (code != op_push_column) return;
    if (const code_link entry = entry_of(get_code(operation, op_column_operands::item)))
        found.push_back(entry);
}

static std::vector<code_link> fields_of_key(code_link key) {
    std::vector<code_link> fields;
    for (const code_link part : code_list(get_code(key, key_rec::parts), key_part_rec::next))
        fields.push_back(get_code(part, key_part_rec::field));
    return fields;
}

static bool is_in_first_key(code_link entry, code_link field) {
    const code_link key = find_key(object_of(entry), 1);
    return key != 0 && std::ranges::count(fields_of_key(key), field) != 0;
}

// Of an object of the dictionary only the keys are loaded yet.
static void add_known_fields(code_link entry, std::vector<code_link>& found) {
    const code_link object = object_of(entry);
    for (const code_link link : code_list(get_code(object, object_rec::o_fldobj), fldobj_rec::fo_fldobj))
        found.push_back(get_code(link, fldobj_rec::fo_field));
    for (const code_link key : code_list(get_code(object, object_rec::o_keylist), key_rec::next))
        std::ranges::copy(fields_of_key(key), std::back_inserter(found));
}

// The first field that both records hold; nothing when there is none, or when the statement names one.
static std::string_view unnamed_common_field(code_link a, code_link b, bool only_of_keys) {
    if (keeps_fields_apart(a) || keeps_fields_apart(b)) return {};
    const auto is_common = [&](code_link field) {
        return field != 0 && select_rules->holds(object_of(a), field) &&
               select_rules->holds(object_of(b), field);
    };
    if (std::ranges::any_of(items_of(current_select), is_common, field_of)) return {};
    std::vector<code_link> fields;
    add_known_fields(a, fields);
    add_known_fields(b, fields);
    const auto found = std::ranges::find_if(fields, [&](code_link field) {
        return is_common(field) && (!only_of_keys || is_in_first_key(a, field) || is_in_first_key(b, field));
    });
    return found == fields.end() ? std::string_view() : name_of_field(*found);
}

void warn_of_unjoined_objects() {
    if (!select_rules->program_values) return;
    const std::vector<code_link> entries = entries_of(current_select);
    joined_groups<code_link> groups;
    for (const code_link item : items_of(current_select)) {
        const code_link neighbour = get_code(item, sel_item_rec::ring);
        if (neighbour != 0 && entry_of(item) != 0 && entry_of(neighbour) != 0)
            groups.join(entry_of(item), entry_of(neighbour));
    }
    groups.join_compared(get_code(current_select, select_rec::where), add_entries_in);
    groups.warn_of_unjoined(entries, unnamed_common_field, entry_name);
}
