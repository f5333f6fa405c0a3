// Places of values in records that are stored as bytes. A record's layout is a structure of such constants;
// get and put take the width from the constant, so nobody repeats an offset or mixes up widths.
#pragma once

#include "lib/bytes.h"

struct byte_at {
    std::uint16_t at;
};
struct be16_at {
    std::uint16_t at;
};
struct be24_at {
    std::uint16_t at;
};
struct be32_at {
    std::uint16_t at;
};

constexpr int width_of(byte_at) {
    return 1;
}
constexpr int width_of(be16_at) {
    return 2;
}
constexpr int width_of(be24_at) {
    return 3;
}
constexpr int width_of(be32_at) {
    return 4;
}

inline std::uint8_t get(const std::uint8_t* record, byte_at field) {
    return record[field.at];
}
inline std::uint16_t get(const std::uint8_t* record, be16_at field) {
    return get_be16(record + field.at);
}
inline std::uint32_t get(const std::uint8_t* record, be24_at field) {
    return get_be24(record + field.at);
}
inline std::uint32_t get(const std::uint8_t* record, be32_at field) {
    return get_be32(record + field.at);
}

inline void put(std::uint8_t* record, byte_at field, unsigned value) {
    record[field.at] = static_cast<std::uint8_t>(value);
}
inline void put(std::uint8_t* record, be16_at field, unsigned value) {
    put_be16(record + field.at, static_cast<std::uint16_t>(value));
}
inline void put(std::uint8_t* record, be24_at field, std::uint32_t value) {
    put_be24(record + field.at, value);
}
inline void put(std::uint8_t* record, be32_at field, std::uint32_t value) {
    put_be32(record + field.at, value);
}
