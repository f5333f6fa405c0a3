// What the canvas commands ask the user. A dialog that changes the text does so in one `edit`, and changes
// nothing when it is cancelled.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "display/widgets/owned_window.h"

namespace painter::report {

void add_expr(std::string_view offered = {});  // a new print item at the cursor
void mod_expr();                               // the expression under the cursor
void get_a_field();                            // picks a field, and offers it to `add_expr`

std::string scr_attr(int attributes);  // "BU"
// Asks for attributes by their letters. The answer's length, or a key code and `attributes` as they were.
int getattr(di_window* window, int row, int column, int& attributes);

enum confirmation { confirm_cancel = -1, confirm_no = 0, confirm_yes = 1 };
confirmation confirm(std::string_view question, bool default_yes);
std::optional<std::string> ask_object();  // the name to find in a list of objects

// Gives these lines of `atext` to the editor and lays the text out again. `end` is the line behind them.
void edit_stat(int first, int end);

// Null, after the message that says so, when it can't be made.
window_owner open_dialog(int rows, int columns, int row, int column, std::string_view title = {});

}  // namespace painter::report
