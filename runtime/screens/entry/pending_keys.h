// The workstation client ends a field with its text and leaves the key that did it pending, so that the value
// is taken first and the key is acted on afterwards. These are the two forms of such a key.
#pragma once

#include <cstdint>

#include "runtime/screens/entry/field_input.h"

inline constexpr std::int16_t any_pending_key = 0x7FFF;

inline bool is_hot_key(int key) {
    return key < -0x4000;
}

// The key that a pending arrow or back-tab stands for; 0 for all else.
int movement_key(int pending);

bool finish_key_pending();

// Leaves the key that ended a changed field pending. A key that can't wait ends the input.
input_end exit_key_pending(int key);
