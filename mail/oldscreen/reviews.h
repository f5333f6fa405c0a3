// The list engines of display/widgets in a window of the screen library. All their rows and columns count
// from 1 inside that window here; once a list is started, the engines' own calls (`rev_next_line`,
// `mc_rev_mouse`, `o2m_rev_remove`, ...) work on it.
#pragma once

#include "curses/curses.h"
#include "display/widgets/multi_column_list.h"
#include "display/widgets/one_to_many_list.h"
#include "display/widgets/review_list.h"

namespace oldscreen {

// For `o2m_rev_ctl::host` and `start_mc_rev_array`. Line procedures get a null window and capture theirs.
list_host window_list_host(WINDOW* window);

using review_line = std::function<void(int subscript, int row, WINDOW* window)>;  // never an empty row
// Subscript -1 draws an empty place.
using mc_review_line = std::function<void(bool current, int subscript, int row, int col, WINDOW* window)>;

// A single-column list whose current row has a diamond at its left.
void start_rev_array(WINDOW* window, int first_row, int last_row, int elements, review_line line);

}  // namespace oldscreen
