// The fields of a record that a routine can't reach, as it has its own of their names. What it does to its
// own leaves the record alone, and what it reads of the record doesn't show in them: the compiler says so.
#include <algorithm>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/select/selects.h"
#include "compiler/statements/statements.h"

namespace {

struct key_value {
    code_link object, own;
    bool operator==(const key_value&) const = default;
};

// A field that SET object.* = * or SET * = object.* passes by.
struct copied_field {
    code_link object, own;
    int line;
};

struct prefixed_field {
    code_link object;
    std::string name;
};

}  // namespace

static std::vector<code_link> told;    // the routines' fields that were named in a warning
static std::vector<key_value> sought;  // those that a record was sought by, so that it has their values
static std::vector<copied_field> copied;
static std::vector<prefixed_field> prefixed;  // what the routine names of records that need a prefix

void reset_hidden_fields() {
    told.clear();
    sought.clear();
    copied.clear();
    prefixed.clear();
}

void warn_of_hidden_field(code_link own, record_use use) {
    if (std::ranges::find(told, own) != told.end()) return;
    told.push_back(own);
    warn_msg(use == record_use::selected ? "The sections see the routine's field, not the column"
                                         : "The routine's field hides that of the record",
             name_of_field(own));
}

void warn_of_hidden_fields(code_link object, record_use use, code_link select) {
    if (get_code(object, object_rec::o_flags) & object_rec::no_joins) return;  // a prefix reaches them
    for (const code_link own : local_fields()) {
        const bool same_value = use == record_use::found_by_key
                                    ? std::ranges::find(sought, key_value{object, own}) != sought.end()
                                    : select != 0 && select_gives_value_of(select, own);
        if (!same_value && holds_name(object, name_of_field(own))) warn_of_hidden_field(own, use);
    }
}

void note_key_values(code_link object, code_link values) {
    for (const code_link entry : code_list(values, list_rec::next)) {
        const code_link chain = get_code(entry, list_rec::item);
        if (get_code(chain, op_record::code) == op_push_field && get_code(chain, op_record::next) == 0)
            sought.push_back({object, get_code(chain, op_push_field_operands::field)});
    }
}

void forget_key_value(code_link own) {
    std::erase_if(sought, [own](const key_value& value) { return value.own == own; });
}

void warn_of_hidden_key(code_link object, int index) {
    const code_link key = find_key(object, index);
    if (key == 0 || (get_code(object, object_rec::o_flags) & object_rec::no_joins)) return;
    for (const code_link part : code_list(get_code(key, key_rec::parts), key_part_rec::next)) {
        const code_link own = local_field(name_of_field(get_code(part, key_part_rec::field)));
        if (own != 0 && std::ranges::find(sought, key_value{object, own}) == sought.end())
            warn_of_hidden_field(own, record_use::other);
    }
}

void note_record_copy(code_link object) {
    for (const code_link own : local_fields())
        if (std::ranges::find(sought, own, &key_value::own) == sought.end() &&
            holds_name(object, name_of_field(own)))
            copied.push_back({object, own, lineno});
}

void note_prefixed_field(code_link object, std::string_view name) {
    prefixed.push_back({object, std::string(name)});
}

void warn_of_hidden_copies() {
    for (const copied_field& field : copied) {
        const auto is_it = [&](const prefixed_field& named) {
            return named.object == field.object && named.name == name_of_field(field.own);
        };
        if (std::ranges::any_of(prefixed, is_it)) continue;
        const reports_at the_copy(field.line);
        warn_of_hidden_field(field.own, record_use::other);
    }
    copied.clear();
    prefixed.clear();
}
