// Formatting and moving of values as fields store them.
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"

std::string fmt_fld(const std::uint8_t* field, field_desc descriptor, column_type type) {
    // Without a storage kind the descriptor is itself the length of the text in bytes.
    if (!is_numeric(descriptor))
        return fmt_alpha({reinterpret_cast<const char*>(field), descriptor}, descriptor);
    double value = 0;
    get_val(field, descriptor, value);
    return fmt_val(value, descriptor, type);
}

void moveval(const std::uint8_t* source, field_desc source_descriptor, column_type source_type,
             std::uint8_t* target, field_desc target_descriptor, column_type target_type) {
    // Empties the value stack, so a caller loses what it still had there. Pushing and storing then
    // do the conversion between the two forms.
    sp = -1;
    pushfld(source, source_descriptor, source_type);
    store(target, target_descriptor, target_type);
}
