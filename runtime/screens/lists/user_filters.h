// The filters that a user or a customisation has put on the columns of a screen.
#pragma once

#include <string>
#include <vector>

#include "runtime/program/program_state.h"

struct user_filter {
    enum : int { equal = 1, less, greater, one_of, between, like, contains };
    static constexpr int test = 0x0F, negate = 0x10, ignore_case = 0x20;

    op_link field = 0;        // field_rec
    int operation = 0;        // a test with its two flags; 0: the filter is off
    bool highlights = false;  // colours the rows that pass and keeps none out
    std::vector<std::string> values = {};
    std::uint16_t foreground = 0, background = 0;
};

struct grid_view {
    std::vector<user_filter> filters;         // the user's
    std::vector<user_filter> stored_filters;  // the customisation's
};

// Whether the row in the fields is shown. Sets frame_row_highlighted.
bool scr_user_filter();
// Whether it passes one filter. A filter that can't be applied says why and is switched off.
bool user_filter_in_range(user_filter& filter);
