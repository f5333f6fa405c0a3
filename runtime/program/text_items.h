// The texts of a program, by number: from its language file when one is loaded, else its own.
#pragma once

#include <cstdint>

// `length` comes in as the length that the operation gives, which holds for texts of 256 bytes and more.
const std::uint8_t* ti_p(int item, std::uint16_t& length);
