// LOOK-UP: the value of an ACCEPT must be a key of another object, or must not be one.
#include <algorithm>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/screens/accept/input_clauses.h"
#include "compiler/statements/key_clauses.h"

using rec = accept_rec;

// Without compiling it, so that the program doesn't come to depend on the object.
static void skip_look_up(accept_in_progress& accept) {
    skip_word(kw_not);
    skip_word(kw_in);
    skip_word(w_name);
    if (skip_word(kw_on)) {
        if (!next_is(kw_index)) return on_key_clause(accept);
        nextclause();
    }
    if (skip_word(kw_key)) nextclause();
}

void look_up_clause(accept_in_progress& accept) {
    if (already_given(accept.get(rec::look_up))) return skip_look_up(accept);
    take_is();
    if (skip_word(kw_not)) accept.add_flags(rec::look_up_not);
    skip_word(kw_in);
    if (getword() != w_name) {
        missing_fault(ce_object_name_expected);
        return;
    }
    const code_link object = getobject(std::string(word));
    if (object == 0) return;
    if (!has_file_type(object, "IM")) outerr(ce_operation_invalid_for_file_type);
    accept.put(rec::look_up, new_index_spec(object));
    std::uint8_t* const spec = code_at(accept.get(rec::look_up));
    read_one_key_field(spec);
    if (skip_word(kw_on)) {
        if (!next_is(kw_index)) return on_key_clause(accept);
        on_index(spec);
    }
    if (skip_word(kw_key)) keyis(spec);
    fin_index(spec, {});
}

// Whether the accepted field is the one in the object's record.
static bool shares_record(const accept_in_progress& accept, code_link object) {
    if (const code_link prefix = accept.get(rec::object)) return prefix == object;
    return !(get_code(object, object_rec::o_flags) & object_rec::no_joins);
}

static void use_as_key_value(const accept_in_progress& accept, code_link spec) {
    const code_link value = getbss(list_rec::size);
    startproc();
    push_input_field({accept.get(rec::field), accept.get(rec::object), accept.get(rec::subscript)});
    put_code(value, list_rec::item, endproc());
    put_code(spec, index_spec::values, value);
}

// Without KEY the value goes into the key part that is the accepted field, or into a key's only part.
void finish_look_up(accept_in_progress& accept) {
    const code_link spec = accept.get(rec::look_up), field = accept.get(rec::field);
    if (spec == 0 || get_code(spec, index_spec::values) != 0) return;
    const code_link object = get_code(spec, index_spec::object);
    const code_link key = find_key(object, get_code(spec, index_spec::index));
    if (key == 0) {
        if (has_file_type(object, "IM")) outerr(ce_no_such_index);
        return;
    }
    std::vector<code_link> fields;
    for (const code_link part : code_list(get_code(key, key_rec::parts), key_part_rec::next))
        fields.push_back(get_code(part, key_part_rec::field));
    if (shares_record(accept, object) && std::ranges::count(fields, field) != 0) return;
    if (fields.size() != 1)
        warn_msg("ACCEPTed field not in index for LOOKUP", name_of_field(field));
    else if (is_numeric(get_code(fields[0], field_rec::f_desc)) !=
             is_numeric(get_code(field, field_rec::f_desc)))
        outerr(ce_key_values_not_compatible);
    else
        use_as_key_value(accept, spec);
}
