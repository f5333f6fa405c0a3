// The loops in which the user chooses an entry: a mode bar, a block of options, and a row of buttons whose
// arrow keys belong to the caller.
#include "display/widgets/menus.h"

#include <algorithm>

#include "display/internal.h"
#include "display/widgets/letter_menu.h"
#include "display/widgets/menu_buttons.h"
#include "display/widgets/moves.h"
#include "lib/site/message_texts.h"

std::int16_t current_menu_opt;

namespace {

// One selection that is under way.
struct selection {
    di_window* window;
    std::span<menu_button> table;
    int current;  // -1: none
    bool mode_bar;
    int button_width;

    int count() const { return static_cast<int>(table.size()); }
    bool is_only_ok() const { return count() == 1 && table[0].label_number == common_text::ok; }
    bool usable(int index) const { return index >= 0 && index < count() && di_may_use(table[index]); }

    void draw(int index, menu_button_state state) {
        if (usable(index)) di_draw_button(window, table, index, state, mode_bar, button_width);
    }

    int choose(int index) {
        if (index != current) draw(current, di_plain_button);
        draw(index, di_chosen_button);
        disp_refresh(window);
        current_menu_opt = static_cast<std::int16_t>(index);
        return index;
    }

    int wait(bool with_help) {
        helpline = with_help && usable(current) ? di_button_help(table[current]) : std::string();
        current_menu_opt = static_cast<std::int16_t>(std::max(current, 0));
        disp_refresh(window);
        scoped_value<std::uint8_t> mouse(x_mouse_allowed, 1);
        return di_button(window, usable(current) ? table[current].key : 0);
    }

    int under_mouse() const {
        for (int index = 0; index < count(); index++)
            if (usable(index) && table[index].key == x_field_id) return index;
        return -1;
    }

    std::vector<entry_place> places() const {
        std::vector<entry_place> all;
        for (const menu_button& entry : table)
            all.push_back({entry.row, entry.col, di_may_use(entry), entry.label});
        return all;
    }
};

}  // namespace

// The hot key of one entry chooses it: its index. Of several the next one becomes current: -1.
static int follow_hot_key(selection& menu, int& next, int key) {
    const auto [found, matches] = find_hot_letter(menu.places(), std::max(menu.current, -1), key);
    if (matches == 0) disp_beep();
    if (matches > 1) next = found;
    return matches == 1 ? menu.choose(found) : -1;
}

// The entry to start with: the given one or the next that the user may use. False when there is none.
static bool start_at(selection& menu, int current) {
    if (current < 0 || current >= menu.count()) {
        menu.current = -1;
        return menu.count() > 0;
    }
    while (current < menu.count() && !menu.usable(current)) current++;
    menu.current = current;
    return current < menu.count();
}

static void highlight(selection& menu, int next) {
    if (next == menu.current) return;
    menu.draw(menu.current, di_plain_button);
    menu.current = next;
    menu.draw(next, di_highlighted_button);
}

static int choose_mode(di_window* window, std::span<menu_button> table, int current, bool draw,
                       int button_width, bool beside_list) {
    if (!window && !(window = di_get_std_win())) return di_key_cancel;
    selection menu{window, table, current, true, button_width};
    if (!start_at(menu, current)) return di_key_cancel;
    if (draw) di_draw_buttons(window, table, menu.current, true, button_width);
    for (;;) {
        int next = menu.current;
        const int key = menu.wait(true);
        if (beside_list &&
            (key == di_key_scroll_bar || (key == di_key_mouse_moved && menu.under_mouse() < 0)))
            return key;
        if (beside_list && key == di_key_review_click) return di_key_mouse_select;
        switch (key) {
            case di_key_enter:
                if (menu.usable(menu.current)) return menu.choose(menu.current);
                disp_beep();
                break;
            case di_key_cancel:
            case di_key_previous:
            case di_key_up:
            case di_key_down:
            case di_key_timeout:
            case di_key_lookup: return key;
            case di_key_review_double_click: return di_key_lookup;  // the same gesture, on a list
            case di_key_close:
            case di_key_finish: return di_key_finish;
            case di_key_left:
            case di_key_back_tab:
            case di_key_backspace: next = next_in_table(menu.places(), menu.current, -1); break;
            case di_key_right:
            case ' ': next = next_in_table(menu.places(), menu.current, 1); break;
            case di_key_mouse_moved:
                if (menu.under_mouse() >= 0) next = menu.under_mouse();
                break;
            case di_key_field_clicked:
                return menu.under_mouse() >= 0 ? menu.choose(menu.under_mouse()) : di_key_mouse_select;
            default:
                if (menu.is_only_ok()) {  // who types a text hasn't seen the box
                    disp_beep();
                    di_drop_typed_ahead();
                } else if (const int chosen = follow_hot_key(menu, next, key); chosen >= 0) {
                    return chosen;
                }
        }
        highlight(menu, next);
    }
}

int di_get_mode(di_window* window, std::span<menu_button> table, int current, bool draw, int button_width) {
    return choose_mode(window, table, current, draw, button_width, false);
}

int di_get_mode_or_scroll(di_window* window, std::span<menu_button> table, int current) {
    return choose_mode(window, table, current, true, 0, true);
}

int di_get_option(di_window* window, std::span<menu_button> table, int current, bool draw, int button_width) {
    if (!window && !(window = di_get_std_win())) return di_key_cancel;
    selection menu{window, table, current, false, button_width};
    if (!start_at(menu, current)) return di_key_cancel;
    if (draw) di_draw_buttons(window, table, menu.current, false, button_width);
    for (bool with_help = true;;) {
        int next = menu.current;
        const int key = menu.wait(with_help);
        with_help = key != di_key_mouse_moved;
        switch (key) {
            case di_key_enter:
            case di_key_close:
            case di_key_finish:
                if (menu.usable(menu.current)) return menu.choose(menu.current);
                disp_beep();
                break;
            case di_key_cancel:
            case di_key_previous:
            case di_key_timeout: return key;
            case di_key_lookup: break;
            case di_key_up: next = next_in_column(menu.places(), menu.current, -1); break;
            case di_key_down: next = next_in_column(menu.places(), menu.current, 1); break;
            case di_key_left:
            case di_key_back_tab:
            case di_key_backspace: next = next_in_reading_order(menu.places(), menu.current, -1); break;
            case di_key_right:
            case ' ': next = next_in_reading_order(menu.places(), menu.current, 1); break;
            case di_key_mouse_moved:
                if (menu.under_mouse() >= 0) next = menu.under_mouse();
                break;
            case di_key_field_clicked:
                if (menu.under_mouse() >= 0) return menu.choose(menu.under_mouse());
                break;
            default:
                if (const int chosen = follow_hot_key(menu, next, key); chosen >= 0) return chosen;
        }
        highlight(menu, next);
    }
}

static int choose_beside_arrows(di_window* window, std::span<menu_button> table, int current, bool draw,
                                int button_width, std::string_view letters) {
    if (!window && !(window = di_get_std_win())) return di_key_cancel;
    selection menu{window, table, current, true, button_width};
    if (!start_at(menu, current)) return di_key_cancel;
    if (draw) {
        if (!(window->style & di_win_arrow_options)) update_window(window, 0, di_win_arrow_options);
        di_draw_buttons(window, table, -1, true, button_width);
    }
    for (;;) {
        const int key = menu.wait(false);
        switch (key) {
            case di_key_enter: return di_key_close;
            case di_key_cancel:
            case di_key_previous:
            case di_key_finish:
            case di_key_help:
            case di_key_up:
            case di_key_down:
            case di_key_right:
            case di_key_left:
            case di_key_mouse_select:
            case di_key_timeout:
            case di_key_lookup:
            case di_key_back_tab:
            case di_key_scroll_bar: return key;
            case di_key_review_double_click: return di_key_lookup;
            case di_key_mouse_moved:
                if (menu.under_mouse() < 0) {
                    menu.draw(menu.current, di_plain_button);
                    return key;
                }
                if (menu.current != menu.under_mouse()) menu.draw(menu.current, di_plain_button);
                menu.current = menu.under_mouse();
                menu.draw(menu.current, di_highlighted_button);
                break;
            case di_key_field_clicked:
                return menu.under_mouse() >= 0 ? menu.choose(menu.under_mouse()) : di_key_mouse_select;
            default:
                if (const int found = find_hot_letter(menu.places(), -1, key).first; found >= 0)
                    return menu.choose(found);
                if (key > 0 && letters.find(static_cast<char>(key)) != letters.npos) return key;
                disp_beep();
        }
    }
}

int di_get_mode_arrow(di_window* window, std::span<menu_button> table, int current, bool draw,
                      int button_width) {
    return choose_beside_arrows(window, table, current, draw, button_width, {});
}

int di_get_mode_or_letter(di_window* window, std::span<menu_button> table, bool draw,
                          std::string_view letters) {
    return choose_beside_arrows(window, table, 0, draw, 0, letters);
}
