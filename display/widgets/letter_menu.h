// A row of buttons for a screen that also takes input beside them.
#pragma once

#include "display/widgets/menus.h"

// As di_get_mode_arrow, but one of `letters` that no button has comes back as itself. None of them may be
// below the table's size.
int di_get_mode_or_letter(di_window* window, std::span<menu_button> table, bool draw,
                          std::string_view letters);
// As di_get_mode, but the scroll bar and the mouse away from the buttons come back too, for a list.
int di_get_mode_or_scroll(di_window* window, std::span<menu_button> table, int current);
