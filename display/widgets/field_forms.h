// Input fields for forms that show their buttons while the cursor is still in the fields.
#pragma once

#include "display/widgets/dialogs.h"

// Shows Accept and Correct on the window's last row and starts in the first field; behind the last one come
// the buttons. A click on Accept counts as the finish key at any time. The result is for `is_accepted`.
int di_get_screen_or_accept(di_window* window, std::span<screen_field> table);
