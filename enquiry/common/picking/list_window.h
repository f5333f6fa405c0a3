// A list that scrolls in some rows of a window. Its owner keeps the items and draws the lines.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "display/display.h"

struct list_window {
    int top = 0;         // the first item shown
    int drawn_top = -1;  // the same when all lines were last drawn
    int current = 0;
    int drawn_current = 0;
    int row = 0, column = 0;  // of the first line, in the window
    int lines = 0;
};

// True when the current item has moved. At either end they say so on the message line.
bool prev_row(list_window& list);
bool next_row(list_window& list, int count);
bool prev_scr(list_window& list);
bool next_scr(list_window& list, int count);
// Serves the up and down arrows, the page keys and the scroll bar. False for every other key.
bool scroll_list(list_window& list, int count, int key);
// Makes the item under the mouse current, when there is one.
bool mouse_select(const di_window* window, list_window& list, int count, int width);

// Draws an item, or an empty line for `no_item`, on a row of the window.
constexpr int no_item = -1;
using list_line_proc = std::function<void(int row, int item)>;
// Draws all lines when the list has scrolled or `force` is set, else those that the cursor left and reached.
// A cursor beyond the items is first brought back to them.
void disp_listw(list_window& list, int count, bool force, const list_line_proc& draw);

// A list in a review area, which marks the current row and has a scroll bar on the workstation client.
struct list_review {
    list_window view;
    int width = 0;
    int count = 0;
    di_key id = 0;  // of the review area; the scroll bar's events carry it in `x_field_id`
    std::string title{};
    int title_column = 0;
    list_line_proc line{};  // most end in show_review_text
};

// Makes the review area unless it is there, draws the lines as disp_listw does and marks the current one.
void rev_listw(di_window* window, list_review& list, bool full);
// Empties a line of the list, and writes a text over its width.
void show_review_text(di_window* window, const list_review& list, int row, std::string_view text);
