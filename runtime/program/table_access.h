// The fast ways through a program's table for those who walk it all the time. The 24-bit links are read with
// one load; the byte beside them belongs to the record, too.
#pragma once

#include <cstring>

#include "runtime/program/program_state.h"

inline std::uint32_t link_in(const std::uint8_t* record, be24_at field) {
    if (field.at == 0) return get_be32(record) >> 8;
    return get_be32(record + field.at - 1) & 0xFFFFFF;
}

// Whether a record has such a link at all.
inline bool has_link(const std::uint8_t* record, be24_at field) {
    std::uint32_t bytes;
    std::memcpy(&bytes, record + field.at - 1, sizeof bytes);
    return (bytes & 0xFFFFFF00) != 0;
}

// What a link leads to. The compiler puts most things right behind what names them: then the walk needn't
// wait for the link to be read. Behind the table's end come zeros, which end a chain.
inline const std::uint8_t* follow(op_link link, const std::uint8_t* expected) {
    if (head + link == expected) [[likely]]
        return expected;
    return table_at(link);
}

// The next operation of a chain, none at its end.
inline const std::uint8_t* next_of(const std::uint8_t* op, int length) {
    const op_link link = link_in(op, op_record::next);
    const std::uint8_t* const behind = op + length;
    if (head + link == behind) [[likely]]
        return behind;
    return link ? table_at(link) : nullptr;
}

inline bool is_local(const std::uint8_t* field) {
    return static_cast<std::int16_t>(get(field, field_rec::f_dictno)) == field_rec::local_field;
}

// Whether an operation pushes a field that is neither reached through an object nor subscripted. The object's
// link stands behind the code, so that one look tells both.
inline bool pushes_plainly(const std::uint8_t* op) {
    static_assert(op_push_field_operands::object.at == op_record::code.at + 1);
    std::uint32_t code_and_object;
    std::memcpy(&code_and_object, op + op_record::code.at, sizeof code_and_object);
    return code_and_object == op_push_field && !has_link(op, op_push_field_operands::subscript);
}
