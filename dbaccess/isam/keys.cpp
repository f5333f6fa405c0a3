// Key descriptions and the ordered form of key values. See keys.h.
#include "dbaccess/isam/keys.h"

#include <algorithm>
#include <cstring>

#include "dbaccess/isam/format.h"

// Adds up the lengths of the parts: 4 and 10 bytes give 14. The number of parts is checked first,
// because it bounds the span.
int key_length(const is_key_desc& desc, int record_length) {
    if (desc.parts < 1 || desc.parts > is_max_parts) return -1;
    int length = 0;
    for (const is_key_part& part : std::span(desc.part, static_cast<std::size_t>(desc.parts))) {
        int type = part.type & ~ISDESC;
        // A part may end exactly with the record: in one of 100 bytes, start 96 with length 4
        // passes and start 97 doesn't.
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
    // As four-byte floats, -1 goes from BF800000 to 407FFFFF, both zeros become 80000000, and 1
    // goes from 3F800000 to BF800000, so the bytes rise with the numbers.
    bool negative = value[0] & 0x80;
    bool zero =
        (value[0] & 0x7F) == 0 && std::all_of(value + 1, value + length, [](auto byte) { return byte == 0; });
    if (negative && !zero)
        std::transform(value, value + length, value,
                       [](std::uint8_t byte) { return static_cast<std::uint8_t>(~byte); });
    else
        value[0] |= 0x80;
}

// Copies the first and the last word, which together cover lengths from one word to two. With
// 8-byte words, 11 bytes are copied as 0 to 7 and 3 to 10.
template <class word>
static void copy_ends(std::uint8_t* to, const std::uint8_t* from, std::size_t length) {
    word first, last;  // these may overlap
    std::memcpy(&first, from, sizeof first);
    std::memcpy(&last, from + length - sizeof last, sizeof last);
    std::memcpy(to, &first, sizeof first);
    std::memcpy(to + length - sizeof last, &last, sizeof last);
}

// Most parts are short, and each record that is read has its value made: that takes no call.
static void copy_part(std::uint8_t* to, const std::uint8_t* from, std::size_t length) {
    // Each word size serves at most twice its own length: 8 to 16, 4 to 7, 2 and 3. At 17 bytes
    // copy_ends would leave out the middle one.
    if (length > 16)
        std::memcpy(to, from, length);
    else if (length >= 8)
        copy_ends<std::uint64_t>(to, from, length);
    else if (length >= 4)
        copy_ends<std::uint32_t>(to, from, length);
    else if (length >= 2)
        copy_ends<std::uint16_t>(to, from, length);
    else
        *to = *from;
}

// Turns a part already copied to `value` into its ordered form, in place. It handles each type
// with or without ISDESC.
[[gnu::noinline]] static void order_unusual(const is_key_part& part, std::uint8_t* value) {
    const std::size_t length = static_cast<std::size_t>(part.length);
    const int type = part.type & ~ISDESC;
    if (type == INTTYPE || type == LONGTYPE) value[0] ^= 0x80;
    if (type == DOUBLETYPE || type == FLOATTYPE) order_float(value, length);
    // This must follow the steps above: inverting the finished ascending form reverses its order.
    // The letters a and b, 61 and 62, become 9E and 9D.
    if (part.type & ISDESC)
        for (std::uint8_t& byte : std::span(value, length)) byte = static_cast<std::uint8_t>(~byte);
}

[[gnu::noinline]] static void put_parts(const is_key_desc& desc, const std::uint8_t* record,
                                        std::uint8_t* value) {
    for (const is_key_part& part : std::span(desc.part, static_cast<std::size_t>(desc.parts))) {
        copy_part(value, record + part.start, static_cast<std::size_t>(part.length));
        // A descending integer has ISDESC in its type and doesn't match here, so its sign bit is
        // turned once only, in order_unusual.
        if (part.type == INTTYPE || part.type == LONGTYPE)
            value[0] ^= 0x80;
        else if (part.type != CHARTYPE)
            order_unusual(part, value);
        // The parts stand without gaps. As each has a fixed length, a later part decides only when
        // the earlier ones are equal.
        value += part.length;
    }
}

// Most keys are one number of four bytes, or one text.
void key_value(const is_key_desc& desc, const std::uint8_t* record, std::uint8_t* value) {
    const is_key_part& part = desc.part[0];
    const bool is_number = part.type == INTTYPE || part.type == LONGTYPE;
    // Descending parts and floating numbers match neither type and take the general way.
    if (desc.parts != 1 || !(is_number || part.type == CHARTYPE)) return put_parts(desc, record, value);
    if (part.length != 4)
        return is_number ? put_parts(desc, record, value)
                         : copy_part(value, record + part.start, static_cast<std::size_t>(part.length));
    std::memcpy(value, record + part.start, 4);
    // Turning the sign bit puts negative numbers first: -1 becomes 7FFFFFFF, 0 becomes 80000000.
    if (is_number) value[0] ^= 0x80;
}

// Flags are left out, so two keys that differ only in ISDUPS count as the same. The range check
// keeps the comparison inside the arrays.
bool same_parts(const is_key_desc& a, const is_key_desc& b) {
    return a.parts == b.parts && a.parts >= 0 && a.parts <= is_max_parts &&
           std::equal(a.part, a.part + a.parts, b.part, [](const is_key_part& x, const is_key_part& y) {
               // The type includes ISDESC, so ascending and descending parts differ.
               return x.start == y.start && x.length == y.length && x.type == y.type;
           });
}
