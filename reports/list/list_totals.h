// The sums of a list, its breaks, and the lines that show them.
#pragma once

#include <cstdint>

void start_totals(const std::uint8_t* first_record);
void addtots(const std::uint8_t* record);

// Whether a subtotal that stands in its group's line ends between the two, perhaps with one around it.
bool ends_shown_subtotal(const std::uint8_t* previous, const std::uint8_t* current);

// Prints and restarts the subtotals of the groups that `current` doesn't belong to any more.
void procsubs(const std::uint8_t* previous, const std::uint8_t* current);

// The subtotals of the last groups, then the totals.
void finish_totals();
