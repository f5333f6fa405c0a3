// Input fields for forms that show their buttons while the cursor is still in the fields.
#pragma once

#include "display/widgets/dialogs.h"

// As `di_get_screen` outside entry mode; a click on the window's button with this key counts as the finish
// key.
int di_get_screen_or_accept(di_window* window, std::span<screen_field> table, di_key accept_button);
