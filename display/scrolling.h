// Shared by window and review-area scrolling.
#pragma once

#include "display/display.h"

// Moves the fields of the rows by one row, where they start within the columns; review areas stay.
void di_scroll_fields(di_window* window, int first_row, int last_row, bool up, int first_col, int last_col,
                      bool grids_too);
