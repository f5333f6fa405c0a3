// What the list engines need of the window that a list stands in, so that they work in any kind of window.
#pragma once

#include <functional>
#include <string_view>

#include "display/display.h"

struct list_host {
    di_window* window = nullptr;                     // handed to the list's line procedure
    std::function<void(int& row, int& col)> origin;  // the window's place on the screen
    std::function<void(int first, int last)> clear_rows;
    std::function<void(int first, int last)> scroll_up;  // by one row
    std::function<void(int row)> mark_row;               // the current row, -1 = none
    std::function<void(int percent)> set_position;       // the scroll bar
    std::function<void(std::string_view text)> inform;   // on the message line
    std::function<void()> acknowledge;                   // a message that still waits there
};

list_host di_list_host(di_window* window);
