// Opening the builder's windows.
#include "enquiry/builder/program/windows.h"

#include <algorithm>

#include "display/text_width.h"
#include "enquiry/builder/forms/form_parts.h"

namespace zorenq {

// Opens windows for the builder and lays out what stands centred in them. A window that would pass
// the right edge is moved left, but not beyond column 0, and a failure is reported here, so
// callers need only test the owner.
window_owner open_builder_window(int rows, int columns, int row, int column, std::string_view title) {
    column = std::max(std::min(column, DISP_COLS - columns - 1), 0);  // its frame has columns of its own
    window_owner window = open_owned_window(0, rows, columns, row, column, title);
    if (!window) info_str(text_of(builder_text::cant_define_window));
    return window;
}

void show_centred(di_window* window, std::uint32_t look, int row, std::string_view text) {
    // A text wider than the window starts at column 0.
    disp_text(window, look, row, std::max((window->width - text_width(text)) / 2, 0), text);
}

std::array<menu_button, 2> accept_menu(di_window* window, int row) {
    std::array buttons{menu_entry(builder_text::accept_label, builder_text::accept_hint, row),
                       menu_entry(builder_text::correct_label, builder_text::correct_hint, row)};
    // The buttons get their columns only here. Their order must match `accept_button` and
    // `correct_button`.
    center_menu(window, buttons, 0);
    return buttons;
}

}  // namespace zorenq
