// The sums of a list, its breaks, and the lines that show them.
#pragma once

#include <cstdint>

void start_totals(const std::uint8_t* first_record);
void addtots(const std::uint8_t* record);

// Prints and restarts the subtotals of the groups that `current` doesn't belong to any more.
void procsubs(const std::uint8_t* previous, const std::uint8_t* current);

// The subtotals of the last groups, then the totals.
void finish_totals();
