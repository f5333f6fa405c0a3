// Two lists side by side: master elements, and the details of the current one.
#pragma once

#include "display/widgets/list_host.h"

// Draws the element on the row, marked as current or not; element -1 draws an empty row.
using o2m_line_proc = std::function<void(bool current, int element, int row, int col, di_window* window)>;

struct o2m_rev_pane {
    int top_row = 0, col = 0, rows = 1, width = 0;
    int row = 0;  // screen row of the current element
    int elements = 0;
    int current = 0;
    o2m_line_proc line;
    std::function<void(o2m_rev_pane& pane, int gained)> focus;  // the pane loses (0) or gains (1) the focus
    std::function<void(o2m_rev_pane& pane, int after)> select;  // before (0) and after (1) another is current
};

// Built and owned by the caller; the engine remembers which one is active.
struct o2m_rev_ctl {
    di_window* window = nullptr;
    o2m_rev_pane* one = nullptr;
    o2m_rev_pane* many = nullptr;
    o2m_rev_pane* focused = nullptr;
    list_host host;  // filled in from the window when the caller leaves it empty
};

enum o2m_pane { o2m_one = 0, o2m_many = 1, o2m_focused = 2 };

void start_o2m_array(o2m_rev_ctl& review, int element);
void end_o2m_array();
o2m_rev_ctl* save_o2m_array();
void restore_o2m_array(o2m_rev_ctl* review);

// Each returns the pane's current element, -1 for an empty pane.
// Placement: 0 the current element on the top row, 1 on the row where it is, 2 on the bottom row.
int o2m_rev_disp_scr(o2m_rev_pane& pane, int placement);
int o2m_rev_refresh_scr();
int o2m_rev_refresh_line(int pane, bool current);
int o2m_rev_next_line(int pane);
int o2m_rev_prev_line(int pane);
int o2m_rev_next_scr(int pane, int placement);
int o2m_rev_prev_scr(int pane, int placement);
int o2m_rev_right_line();  // the focus goes to the details
int o2m_rev_left_line();
// The caller has changed its array; these follow, at the current element. The row of a new one is left empty.
int o2m_rev_insert(int pane);
int o2m_rev_remove(int pane);
void o2m_rev_scroll_up(int pane, int mode);
void o2m_rev_scroll_down(int pane, int mode);
int o2m_rev_mouse();
int o2m_rev_row(int pane);
int o2m_rev_col(int pane);
int o2m_rev_subscript(int pane);
int o2m_rev_elements(int pane);
int o2m_rev_top_row(int pane);
int o2m_rev_top_column(int pane);
int o2m_rev_rows(int pane);
int o2m_rev_width(int pane);
int o2m_rev_current();  // 1 when the details have the focus
