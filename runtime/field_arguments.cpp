/*
 * Describes a field, or an item of a SELECT, by its address, number of elements, size and type.
 */
#include "runtime/field_arguments.h"

#include "lib/program_hooks.h"
#include "runtime/field_addressing.h"
#include "runtime/select/select.h"

field_argument get_fld_info(std::uint32_t reference, bool of_row) {
    const op_link item = is_chain(reference) ? chain_of(reference) : 0;  // an item is marked as a chain is
    const op_link field = item ? table_get(item, sel_item_rec::field) : reference;
    // An item marked `host_field` is read from the field's storage even within a row. The others
    // have their value in the current SELECT, so `curr_sh` must be set.
    const bool in_row = item && of_row && !(table_get(item, sel_item_rec::flags) & sel_item_rec::host_field);
    if (in_row && !curr_sh) miscerror("Internal error 1 in get_fld_info");
    return {.address = in_row ? sel_item_value(item) : field_addr(nullptr, field, 0, 0),
            .occurs = static_cast<std::uint16_t>(element_count(field)),
            .size = static_cast<std::uint16_t>(element_size(field)),
            .desc = descriptor(field),
            .type = type_letter(field)};
}
