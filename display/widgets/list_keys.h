// The keys that move in a list of several columns.
#pragma once

#include "display/widgets/multi_column_list.h"

// Other keys do nothing.
inline void mc_rev_follow_key(int key) {
    switch (key) {
        case di_key_down: mc_rev_next_line(); break;
        case di_key_up: mc_rev_prev_line(); break;
        case di_key_right: mc_rev_right_line(); break;
        case di_key_left:
        case di_key_back_tab: mc_rev_left_line(); break;
        case di_key_mouse_moved:
        case di_key_mouse_select: mc_rev_mouse(); break;
        case di_key_previous: mc_rev_prev_scr(false); break;
        case di_key_finish: mc_rev_next_scr(false); break;
        default: break;
    }
}
