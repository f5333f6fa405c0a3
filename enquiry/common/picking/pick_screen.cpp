// Keeps a pick screen up to date with as little drawing as will do, and reads its keys.
#include "enquiry/common/picking/pick_screen.h"

#include <algorithm>
#include <utility>

#include "display/widgets/letter_menu.h"
#include "lib/scoped_value.h"

constexpr int menu_row = 18, menu_column = 2;

void pick_screen::show() {
    // The count is asked for each time, as the items may have changed since the last key. The
    // cursor is brought back before anything uses it.
    grid.count = count();
    grid.current = std::max(std::min(grid.current, grid.count - 1), 0);
    if (drawn_page == no_page) {
        disp_clear(window);
        show_title();
        panel_is_stale = true;
    }
    // `no_page` is -1 and differs from every page's first item, so a full redraw passes through
    // here as well.
    if (drawn_page != grid.first()) {
        disp_clear_area(window, grid.first_row, 0, grid.rows, window->width, di_clear_all);
        show_markers();
        // The cursor last drawn was on the former page; without this its cell would be drawn again
        // over the new one.
        drawn_item = drawn_page = grid.first();
        for (int item = drawn_page; item < std::min(drawn_page + grid.page_size, grid.count); ++item)
            show_cell(item, false);
    }
    if (panel_is_stale) show_panel(is_informing);
    // An empty grid has no current item whose cell or information could be asked for.
    if (grid.count == 0) return;
    if (is_informing) show_information(grid.current);
    if (drawn_item != grid.current) show_cell(drawn_item, false);
    show_cell(drawn_item = grid.current, true);
}

// The letters of the buttons work even while these have given way to the information.
int pick_screen::read_key() {
    const scoped_value<std::int16_t> own_help_key(return_help_key, has_information);
    const bool hides_buttons = is_informing && !keeps_buttons;
    // The flag is cleared in any case, but the buttons are drawn only where the information has
    // not taken their place.
    const bool draw = std::exchange(panel_is_stale, false) && !hides_buttons;
    // The first button carries the position, so a derived class must have put at least one into
    // `menu`.
    menu[0].row = menu_row;
    menu[0].col = menu_column;
    const int key = di_get_mode_or_letter(window, menu, draw, further_letters);
    const bool is_button = key >= 0 && key < std::ssize(menu);
    panel_is_stale = hides_buttons && (is_button || key == di_key_mouse_moved);  // these draw a button
    if (key >= 0) return command_of(key);
    return key == di_key_close ? select_command : key;
}

int pick_screen::next_command(std::string_view hint) {
    for (;;) {
        show();
        // A message that is still standing is not overwritten by the hint.
        if (!hint.empty() && !msgflag) info_str(hint);
        const int key = read_key();
        if (key == di_key_help) {
            is_informing = has_information && !is_informing;
            panel_is_stale = true;
        } else if (key == di_key_lookup) {
            // A double click beside the items is no command, and the loop goes on.
            if (mouse_o(window, grid)) return select_command;
        } else if (key == di_key_timeout) {
            return di_key_cancel;
        } else if (key == di_key_mouse_moved) {
            mouse_o(window, grid);
        } else if (!steer(key)) {
            // What `steer` does not take goes to the caller. Commands pass through it too, so a
            // derived class can serve some of them itself.
            return key;
        }
    }
}
