// Whether the user sits at the workstation client, which speaks through the terminal's line.
#pragma once

#include <cstdint>

inline std::uint8_t zorclient_mode = 0;  // 0: at a character terminal
