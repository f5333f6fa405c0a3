// How a statement reaches a record of an object, as GET, POSITION, SERIAL and EXTRACT carry it out: an
// index_spec of the table, of which a statement may change its own copy.
#pragma once

#include "runtime/program/program_state.h"

struct key_spec {
    op_link object;
    int key_fields;  // leading parts of the key that count; 0: all
    int index;       // number of the key; 0: the object's current one
    int flags;       // of index_spec
    op_link fields;  // field list, 0 for the whole record
    op_link values;  // list of chains, one for each leading part of the key

    key_spec(op_link spec) {
        const std::uint8_t* const record = table_at(spec);
        object = get(record, index_spec::object);
        key_fields = get(record, index_spec::key_fields);
        index = get(record, index_spec::index);
        flags = get(record, index_spec::flags);
        fields = get(record, index_spec::fields);
        values = get(record, index_spec::values);
    }
    bool has(int flag) const { return (flags & flag) != 0; }
};
