// A list of short elements in several columns, filled column by column and turned page by page.
#pragma once

#include <memory>

#include "display/widgets/list_host.h"

// Draws the element at the place, marked as current or not; subscript -1 draws an empty place.
using mc_line_proc = std::function<void(bool current, int subscript, int row, int col, di_window* window)>;

struct mc_rev_layout {
    int first_row = 0, first_col = 0;
    int col_width = 1;  // from the start of one column to the next
    int rows = 1, cols = 1;
    int elements = 0;
};

struct mc_rev_array_ctl {
    list_host host;
    mc_rev_layout layout;
    int page = 0;
    int row = 0, col = 0;  // of the current element
    int subscript = -1;
    mc_line_proc line;
};

int start_mc_rev_array(di_window* window, int first_row, int first_col, int col_width, int rows, int cols,
                       int elements, mc_line_proc line);
int start_mc_rev_array(list_host host, const mc_rev_layout& layout, mc_line_proc line);
std::unique_ptr<mc_rev_array_ctl> mc_rev_save();
void mc_rev_restore(std::unique_ptr<mc_rev_array_ctl> saved);

// Each returns the current subscript, -1 for an empty list.
int mc_rev_disp_scr(int page, bool last);  // last: the page's last element is current, else its first
int mc_rev_next_scr(bool last);
int mc_rev_prev_scr(bool last);
int mc_rev_next_line();
int mc_rev_prev_line();
int mc_rev_right_line();
int mc_rev_left_line();
int mc_rev_show_subscript(int subscript);
int mc_rev_refresh_scr();
int mc_rev_refresh_line(bool current);
// The caller has changed its array; these follow, at the current element. The place of a new one is
// left empty.
int mc_rev_insert();
int mc_rev_remove();
void mc_rev_scroll_up();
void mc_rev_scroll_down();
int mc_rev_mouse();  // -1 when the click hits no element
int mc_rev_page();
int mc_rev_row();
int mc_rev_col();
int mc_rev_subscript();
int mc_rev_elements();
int mc_rev_width();
int mc_rev_page_elements();
