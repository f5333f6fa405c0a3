// Key descriptions and the ordered form of key values. See keys.h.
#include "dbaccess/isam/keys.h"

#include <algorithm>
#include <cstring>

#include "dbaccess/isam/format.h"

int key_length(const is_key_desc& desc, int record_length) {
    if (desc.parts < 1 || desc.parts > is_max_parts) return -1;
    int length = 0;
    for (const is_key_part& part : std::span(desc.part, static_cast<std::size_t>(desc.parts))) {
        int type = part.type & ~ISDESC;
        if (type < CHARTYPE || type > FLOATTYPE || part.start < 0 || part.length < 1 ||
            part.start + part.length > record_length)
            return -1;
        length += part.length;
    }
    return length <= max_key_length ? length : -1;
}

// Floating numbers: the sign bit, then exponent and fraction, order like an integer once negative ones are
// turned over. Both zeros are one value.
static void order_float(std::uint8_t* value, std::size_t length) {
    bool negative = value[0] & 0x80;
    bool zero =
        (value[0] & 0x7F) == 0 && std::all_of(value + 1, value + length, [](auto byte) { return byte == 0; });
    if (negative && !zero)
        std::transform(value, value + length, value,
                       [](std::uint8_t byte) { return static_cast<std::uint8_t>(~byte); });
    else
        value[0] |= 0x80;
}

static void part_value(const is_key_part& part, const std::uint8_t* record, std::uint8_t* value) {
    std::size_t length = static_cast<std::size_t>(part.length);
    std::memcpy(value, record + part.start, length);
    switch (part.type & ~ISDESC) {
        case INTTYPE:
        case LONGTYPE: value[0] ^= 0x80; break;
        case DOUBLETYPE:
        case FLOATTYPE: order_float(value, length); break;
        default: break;
    }
    if (part.type & ISDESC)
        for (std::uint8_t& byte : std::span(value, length)) byte = static_cast<std::uint8_t>(~byte);
}

void key_value(const is_key_desc& desc, const std::uint8_t* record, std::uint8_t* value) {
    for (const is_key_part& part : std::span(desc.part, static_cast<std::size_t>(desc.parts))) {
        part_value(part, record, value);
        value += part.length;
    }
}

[[gnu::noinline]] static bool has_ordered_value(const is_key_part& part, const std::uint8_t* record,
                                                const std::uint8_t* value) {
    std::uint8_t ordered[max_key_length];
    part_value(part, record, ordered);
    return std::memcmp(ordered, value, static_cast<std::size_t>(part.length)) == 0;
}

// Texts and whole numbers are compared where they stand: this is asked for each record that is read.
static bool has_part_value(const is_key_part& part, const std::uint8_t* record, const std::uint8_t* value) {
    const std::size_t length = static_cast<std::size_t>(part.length);
    const std::uint8_t* const own = record + part.start;
    if (part.type == CHARTYPE) return std::memcmp(own, value, length) == 0;
    if (part.type == INTTYPE || part.type == LONGTYPE)
        return (own[0] ^ value[0]) == 0x80 && std::memcmp(own + 1, value + 1, length - 1) == 0;
    return has_ordered_value(part, record, value);
}

bool has_key_value(const is_key_desc& desc, const std::uint8_t* record, const std::uint8_t* value) {
    for (const is_key_part& part : std::span(desc.part, static_cast<std::size_t>(desc.parts))) {
        if (!has_part_value(part, record, value)) return false;
        value += part.length;
    }
    return true;
}

bool same_parts(const is_key_desc& a, const is_key_desc& b) {
    return a.parts == b.parts && a.parts >= 0 && a.parts <= is_max_parts &&
           std::equal(a.part, a.part + a.parts, b.part, [](const is_key_part& x, const is_key_part& y) {
               return x.start == y.start && x.length == y.length && x.type == y.type;
           });
}
