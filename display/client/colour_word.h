// The colours of fields and windows, from those that users and the workstation client name.
#pragma once

#include <cstdint>

// The number has red in its lowest byte, then green and blue. A colour keeps five bits of each.
constexpr std::uint16_t colour_word(std::int32_t number) {
    constexpr int is_colour = 0x8000;
    const auto part = [&](int byte) { return (number >> (8 * byte) & 0xFF) >> 3; };
    return static_cast<std::uint16_t>(is_colour | part(0) << 10 | part(1) << 5 | part(2));
}
