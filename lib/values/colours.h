// Colours as programs hold them: five bits each of red, green and blue, under a bit that says it is a colour.
#pragma once

#include <cstdint>

inline constexpr int colour_mark = 1 << 15;

constexpr int colour_value(int red, int green, int blue) {
    return colour_mark | red << 10 | green << 5 | blue;
}

// Of the number by which users and the workstation client name a colour: red in its lowest byte, then green
// and blue.
constexpr std::uint16_t colour_word(std::int32_t number) {
    const auto part = [&](int byte) { return (number >> (8 * byte) & 0xFF) >> 3; };
    return static_cast<std::uint16_t>(colour_value(part(0), part(1), part(2)));
}
