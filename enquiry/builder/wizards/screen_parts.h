// What the screens of the where editor and the wizards have in common.
#pragma once

#include <functional>
#include <span>
#include <string>

#include "enquiry/builder/forms/form_parts.h"
#include "enquiry/builder/model/model.h"
#include "enquiry/builder/where/field_table.h"
#include "enquiry/common/picking/list_window.h"

namespace zorenq {

constexpr int line_width = 77;

// Without a row a button follows the one before it.
menu_button button(builder_text label, int row = -1, int column = 0);

// Null, after the message that says so, when it can't be made.
window_owner open_full_window();
void show_input_line(di_window* window, int row, int column, int width, std::string_view text);

// A list whose lines are the texts that `item` gives. It must stay where it is while it is shown.
void show_texts_in(di_window* window, list_review& list, std::function<std::string(int)> item);
// Lets the user move in the list until he presses a button or cancels. Enter counts as the first button; a
// double click on an item gives di_key_lookup.
int pick_from_list(di_window* window, list_review& list, std::span<menu_button> buttons);

}  // namespace zorenq
