// What the records of the current program's table say, where that takes more than reading one of their
// fields.
#pragma once

#include "runtime/program/program_state.h"

inline bool is_local(const std::uint8_t* field) {
    return static_cast<std::int16_t>(get(field, field_rec::f_dictno)) == field_rec::local_field;
}
