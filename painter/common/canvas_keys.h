// How the painters read keys on their canvases.
#pragma once

#include <functional>
#include <string_view>

#include "display/display.h"

namespace painter {

// Waits for a key with the text cursor at that place of the window.
using key_reader = int (*)(di_window* window);
int read_key_at(di_window* window, int row, int column, key_reader reader = di_input_char);

bool is_one_of(int key, std::string_view keys);

// Reads the count that began with this digit key, and returns the key that follows it.
int getrepeat(int first_digit, int& count, const std::function<int()>& next_key);

}  // namespace painter
