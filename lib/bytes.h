// Big-endian integers in bytes: every file and wire format of the system is read and written with these.
// Callers check that the bytes are there; the accessors of each format do that once.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>

using const_bytes = std::span<const std::uint8_t>;
using byte_span = std::span<std::uint8_t>;

inline std::uint16_t get_be16(const std::uint8_t* from) {
    std::uint16_t value;
    std::memcpy(&value, from, sizeof value);
    return __builtin_bswap16(value);
}

inline std::uint32_t get_be24(const std::uint8_t* from) {
    return std::uint32_t{from[0]} << 16 | std::uint32_t{from[1]} << 8 | from[2];
}

inline std::uint32_t get_be32(const std::uint8_t* from) {
    std::uint32_t value;
    std::memcpy(&value, from, sizeof value);
    return __builtin_bswap32(value);
}

inline std::uint64_t get_be64(const std::uint8_t* from) {
    std::uint64_t value;
    std::memcpy(&value, from, sizeof value);
    return __builtin_bswap64(value);
}

inline void put_be16(std::uint8_t* to, std::uint16_t value) {
    value = __builtin_bswap16(value);
    std::memcpy(to, &value, sizeof value);
}

inline void put_be24(std::uint8_t* to, std::uint32_t value) {
    to[0] = static_cast<std::uint8_t>(value >> 16);
    to[1] = static_cast<std::uint8_t>(value >> 8);
    to[2] = static_cast<std::uint8_t>(value);
}

inline void put_be32(std::uint8_t* to, std::uint32_t value) {
    value = __builtin_bswap32(value);
    std::memcpy(to, &value, sizeof value);
}

inline void put_be64(std::uint8_t* to, std::uint64_t value) {
    value = __builtin_bswap64(value);
    std::memcpy(to, &value, sizeof value);
}

static_assert(std::endian::native == std::endian::little, "the accessors swap bytes");
