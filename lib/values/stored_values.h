// How field values lie in memory and in files: the one converter between storage bytes and doubles. Storage
// has no alignment. Values that don't fit are cut as each kind says, never reported.
#pragma once

#include <cstdint>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

// Decodes a numeric field; does nothing for an alpha one.
void get_val(const std::uint8_t* field, field_desc desc, double& value);
// Encodes into a numeric field; does nothing for an alpha one. Unsigned fields drop the sign.
void store_val(double value, field_desc desc, std::uint8_t* field);

inline void i_get_val(const std::uint8_t* field, field_desc desc, double& value) {
    get_val(field, desc, value);
}
inline void d_get_val(const std::uint8_t* field, field_desc desc, double& value) {
    get_val(field, desc, value);
}
inline void i_store_val(double value, field_desc desc, std::uint8_t* field) {
    store_val(value, desc, field);
}
inline void d_store_val(double value, field_desc desc, std::uint8_t* field) {
    store_val(value, desc, field);
}

// The ends of a field's range. Those of an index are `key_part`'s, in runtime/select/key_intervals.h.
void high_val(std::uint8_t* field, field_desc desc, column_type type);
void low_val(std::uint8_t* field, field_desc desc, column_type type);

// Writes the empty value of a type into every occurrence: blanks for alpha, the character 0 for zoned
// and boolean, the stored zero for packed numbers, zero bytes for all others. True for these and for floating
// numbers.
bool set_null_val(std::uint8_t* field, field_desc desc, column_type type, int occurrences);
