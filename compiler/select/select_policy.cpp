// The rules for the SELECTs of 4GL programs.
#include "compiler/select/select_policy.h"

#include <array>

#include "compiler/compiler.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/statements/key_clauses.h"
#include "compiler/statements/lock_levels.h"

// A field of the routine may have the name of one in the record; it must not take that one's place.
static void load_record_fields(code_link object) {
    const names_of_program all_fields;
    loadfields(object, true);
}

static int read_index(code_link object) {
    std::array<std::uint8_t, index_spec::size> spec{};
    put(spec.data(), index_spec::object, object);
    on_index(spec.data());
    return get(spec.data(), index_spec::index);
}

const select_policy program_selects{
    .find_object = getobject,
    .find_field = get_fld,
    .load_fields = load_record_fields,
    .read_index = read_index,
    .note_read = [](code_link object, bool locked) { flag_lock(object, locked); },
    .traces = [] { return cmp_options.cmp_debug_level == 1; },
    .host_fields = true,
    .program_values = true,
};

const select_policy* select_rules = &program_selects;
