// What the records of the current program's table say, where that takes more than reading one of their
// fields.
#pragma once

#include "lib/table/operations.h"
#include "runtime/program/program_state.h"

inline bool is_local(const std::uint8_t* field) {
    return static_cast<std::int16_t>(get(field, field_rec::f_dictno)) == field_rec::local_field;
}

inline std::string_view field_name(op_link field) {
    return table_text(table_get(field, field_rec::f_name));
}

// `kind`: screen, menu or procedure.
inline bool is_kind(op_link routine, int kind) {
    return (table_get(routine, screen_rec::s_flags) & screen_rec::kind) == kind;
}

// The only operation of a chain; null when it has none or more.
inline const std::uint8_t* only_operation(op_link chain) {
    return chain != 0 && table_get(chain, op_record::next) == 0 ? table_at(chain) : nullptr;
}

// The same, when it also has this code.
inline const std::uint8_t* only_operation(op_link chain, op_code code) {
    const std::uint8_t* const op = only_operation(chain);
    return op && get(op, op_record::code) == code ? op : nullptr;
}

// The field when a chain is nothing but a field without a subscript, else 0.
inline op_link plain_field(op_link chain) {
    const std::uint8_t* const op = only_operation(chain, op_push_field);
    return op && get(op, op_push_field_operands::subscript) == 0 ? get(op, op_push_field_operands::field) : 0;
}
