// Warns of objects that have a field in common which the statement doesn't name, so that nothing joins them:
// it takes every pair of their records. Who names it with each object's prefix wants that.
#include <algorithm>

#include "compiler/definitions/fields.h"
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

// The first field that both records hold; 0 when there is none, or when the statement names one.
static code_link unnamed_common_field(code_link a, code_link b) {
    if (keeps_fields_apart(a) || keeps_fields_apart(b)) return 0;
    const std::vector<code_link> items = items_of(current_select);
    code_link common = 0;
    for (const code_link link :
         code_list(get_code(object_of(a), object_rec::o_fldobj), fldobj_rec::fo_fldobj)) {
        const code_link field = get_code(link, fldobj_rec::fo_field);
        if (!select_rules->holds(object_of(b), field)) continue;
        if (std::ranges::count(items, field, field_of) != 0) return 0;
        if (common == 0) common = field;
    }
    return common;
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
    for (auto a = entries.begin(); a != entries.end(); ++a)
        for (auto b = a + 1; b != entries.end(); ++b) {
            const code_link common = groups.are_joined(*a, *b) ? 0 : unnamed_common_field(*a, *b);
            if (common == 0) continue;
            warn_msg("Not joined by '" + std::string(name_of_field(common)) + "', so all pairs come",
                     std::string(entry_name(*a)) + ", " + std::string(entry_name(*b)));
            groups.join(*a, *b);
        }
}
