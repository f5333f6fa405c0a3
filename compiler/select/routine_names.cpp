// The columns of a SELECT in a routine that has fields of their names.
#include <algorithm>

#include "compiler/definitions/fields.h"
#include "compiler/definitions/object_layouts.h"
#include "compiler/definitions/objects.h"
#include "compiler/select/select_parts.h"

std::vector<code_link> expected_objects;

static bool ends_from_list() {
    switch (wordid) {
        case kw_where:
        case kw_group:
        case kw_having:
        case kw_order:
        case kw_union: return true;
        case kw_outer:
        case kw_optional:
        case kw_left: return false;
        default: return ends_statement();
    }
}

// The select list comes before FROM, and what its names mean depends on the objects there.
std::vector<code_link> objects_ahead() {
    if (local_fields().empty()) return {};
    std::vector<std::string> words = gw_words_ahead(ends_from_list);
    const auto from = std::ranges::find(words, "from");
    if (from != words.end()) words.erase(words.begin(), from + 1);
    std::vector<code_link> objects;
    for (const std::string& name : words)
        if (find_program_object(name) != 0 || find_dictionary_object(name) >= 0)
            objects.push_back(getobject(name));
    return objects;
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
    std::vector<code_link> objects = expected_objects;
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

// Behind the SELECT the name is the routine's field again. Who compares the two knows that.
void warn_of_hidden_columns() {
    for (code_link own : local_fields()) {
        bool selected = false, compared = false;
        for (code_link item : items_of(current_select)) {
            if (field_of(item) == own)
                compared = true;
            else if (is_stored(item) && item_has(item, sel_item_rec::selected) &&
                     column_name(item) == name_of_field(own))
                selected = true;
        }
        if (selected && !compared) warn_of_hidden_field(own);
    }
}
