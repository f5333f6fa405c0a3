// Where the arrow keys and hot letters lead in a menu or a form. They know only places, so that they serve
// every kind of table. Each gives the index to go to, and `current` when there is no other; -1 is "none yet".
#pragma once

#include <span>
#include <string_view>
#include <vector>

struct entry_place {
    int row = 0, col = 0;
    bool usable = true;
    std::string_view label = {};
};
using entry_places = std::span<const entry_place>;

// The direction is 1 (right, down) or -1. All wrap around.
int next_in_table(entry_places places, int current, int direction);
int next_in_reading_order(entry_places places, int current, int direction);
int next_in_column(entry_places places, int current, int direction);  // of exactly the same column
int next_by_row(entry_places places, int current, int direction);     // the next row's closest column

struct hot_letter_match {
    int first = -1;  // after `current`
    int count = 0;
};
hot_letter_match find_hot_letter(entry_places places, int current, int key);
