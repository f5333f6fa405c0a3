// Buttons, input lines and the key loop of a list.
#include "enquiry/builder/wizards/screen_parts.h"

#include <utility>

#include "display/widgets/dialogs.h"

namespace zorenq {

// Holds the small screen helpers that the wizard's dialogs build on. A list is drawn through the
// function that show_texts_in stores in it, and pick_from_list then redraws and moves that list
// until a key has to go back to the caller, so show_texts_in must be called first.
menu_button button(builder_text label, int row, int column) {
    using enum builder_text;
    const builder_text help = label == accept_label    ? accept_hint
                              : label == correct_label ? correct_hint
                                                       : builder_text{};
    return menu_entry(label, help, row, column);
}

window_owner open_full_window() {
    window_owner window = open_owned_window(di_win_one_to_many, DISP_LINES - 1, DISP_COLS, 0, 0, {});
    if (!window) info_str(text_of(builder_text::cant_define_window));
    return window;
}

void show_input_line(di_window* window, int row, int column, int width, std::string_view text) {
    disp_clear_area(window, row, column, 1, width, di_clear_all);
    activate_field(define_field(di_input_field, window, 0, 0, 1, width, row, column), std::string(text));
}

void show_texts_in(di_window* window, list_review& list, std::function<std::string(int)> item) {
    list.line = [window, &list, item = std::move(item)](int row, int index) {
        // no_item stands for a row without an item; it is drawn with empty text and never reaches
        // `item`, which may use its argument as an index.
        show_review_text(window, list, row, index == no_item ? std::string() : item(index));
    };
}

int pick_from_list(di_window* window, list_review& list, std::span<menu_button> buttons) {
    if (!list.title.empty()) disp_text(window, title_look, list.view.row - 1, list.title_column, list.title);
    for (bool first = true;; first = false) {
        rev_listw(window, list, first);
        const int key = di_get_mode_arrow(window, buttons, 0, first, 0);
        if (key >= 0 || key == di_key_cancel) return key;
        // Callers have one key to test for leaving, as a timeout is given as cancel.
        if (key == di_key_timeout) return di_key_cancel;
        if (key == di_key_close) return 0;
        if (key == di_key_mouse_select || key == di_key_lookup) {
            // A single click only selects; a double click is returned just when mouse_select
            // accepts it.
            if (mouse_select(window, list.view, list.count, list.width) && key == di_key_lookup) return key;
        } else {
            scroll_list(list.view, list.count, key);
        }
    }
}

}  // namespace zorenq
