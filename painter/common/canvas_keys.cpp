/*
 * Reads keys at a given place of a canvas, tests them against a set of characters and gathers
 * typed repeat counts.
 */
#include "painter/common/canvas_keys.h"

#include <algorithm>
#include <climits>

namespace painter {

int read_key_at(di_window* window, int row, int column, key_reader reader) {
    di_cursor cursor{window};
    di_cursor_create(cursor);
    di_cursor_pos(window, row, column);
    disp_refresh(window);
    const int key = reader(window);
    di_cursor_destroy(cursor);
    return key;
}

bool is_one_of(int key, std::string_view keys) {
    // The range is checked before the cast, which could turn a larger key code into one of the
    // characters.
    return key > 0 && key <= UCHAR_MAX && keys.find(static_cast<char>(key)) != keys.npos;
}

int getrepeat(int first_digit, int& count, const std::function<int()>& next_key) {
    constexpr int highest = 9999;  // more than any canvas has rows or columns
    int key = first_digit;
    // The limit applies at each digit: 12345 becomes 9999, and no number of digits can overflow
    // the count.
    for (count = 0; key >= '0' && key <= '9'; key = next_key())
        count = std::min(count * 10 + key - '0', highest);
    return key;
}

}  // namespace painter
